/*
 * Joins the announcements for everybody with those for publishers, reading a date such as
 * "2026-08-01 09:30" as China time, 01:30 UTC.
 */
import { firstAnnouncements } from "../../rules/home";
import { publisherAnnouncements } from "./publisher-announcements";
import type { PublishedText } from "./texts";

export const announcements: PublishedText[] = [
  ...firstAnnouncements.map(({ date, ...text }) => ({
    ...text,
    type: "announcement" as const,
    audience: "all" as const,
    publishedAt: new Date(`${date.replace(" ", "T")}:00+08:00`),
  })),
  ...publisherAnnouncements,
];
