import type { ServerApplication } from "../../contract/applications";
import { taskDisplayNo } from "../../rules/task-number";
import { ownUserId } from "../client/account";
import { redraw } from "../shell/redraw";
import { taskAt, taskIndexOf } from "./tasks";

/** How workers rated publishers, as far as this page knows: given by its host, or rated since it was opened. */
export interface ApplicationRating {
  ratingId: string;
  applicationId: string;
  taskIndex: number;
  /** The position of the task through which the publisher is known */
  publisherIndex: number;
  publisherId: string;
  stars: number;
  tags: string[];
  status: string;
  createdAt: number;
}

const ratings = new Map<string, ApplicationRating>();
const excluded = ["invalid", "revoked", "deleted", "rejected"];

export const ratingOf = (applicationId: string) => ratings.get(applicationId);

export const starsOf = (applicationId: string) => ratingOf(applicationId)?.stars;

function rememberRating(rating: unknown) {
  const accepted = normalizeApplicationRating(rating);
  if (accepted) ratings.set(accepted.applicationId, accepted);
}

/** Keeps what the worker has just said about a paid sign-up. */
export function rememberOwnRating(application: ServerApplication, stars: number, tags: string[]) {
  const { id: applicationId, taskId, taskSnapshot } = application;
  rememberRating({
    applicationId,
    taskIndex: taskIndexOf(taskId),
    taskNo: taskDisplayNo(taskId),
    publisherId: taskSnapshot.publisherId,
    publisherName: taskSnapshot.publisherDisplayName,
    raterUserId: ownUserId(),
    stars,
    tags,
  });
}

export function setApplicationRatings(items: unknown) {
  ratings.clear();
  Object.values(items ?? {}).forEach(rememberRating);
  redraw();
}

export function getApplicationRatings(): ApplicationRating[] {
  return [...ratings.values()].map((rating) => ({ ...rating, tags: [...rating.tags] }));
}

/** The rating with everything it lacks filled in; null when it names no sign-up, no publisher or no whole stars. */
function normalizeApplicationRating(item: unknown): ApplicationRating | null {
  const given = (item ?? {}) as { [Name in keyof ApplicationRating]?: unknown };
  const stars = Number(given.stars);
  const publisherIndex = finite(given.publisherIndex) ?? finite(given.taskIndex);
  if (!given.applicationId || ![1, 2, 3, 4, 5].includes(stars) || publisherIndex === null) return null;
  const applicationId = String(given.applicationId);
  return {
    ...given,
    ratingId: String(given.ratingId || `rating-${applicationId}`),
    applicationId,
    taskIndex: finite(given.taskIndex) ?? publisherIndex,
    publisherIndex,
    publisherId: String(given.publisherId || publisherIdAt(publisherIndex)),
    stars,
    tags: Array.isArray(given.tags) ? given.tags.slice(0, 3).map(String) : [],
    status: String(given.status || "valid").toLowerCase(),
    createdAt: Number(given.createdAt) || Date.now(),
  };
}

/** The share of good ratings, 4 or 5 stars, among those that count; 100 % before the first. */
export function publisherRatingSummary(index: unknown, id?: unknown) {
  const publisherIndex = Number(index);
  const publisherId = String(id ?? publisherIdAt(publisherIndex));
  const counted = [...ratings.values()].filter(
    (rating) =>
      !excluded.includes(rating.status) &&
      (rating.publisherId ? rating.publisherId === publisherId : rating.publisherIndex === publisherIndex),
  );
  const total = counted.length;
  const positive = counted.filter(({ stars }) => stars >= 4).length;
  const rate = total ? Math.round((positive / total) * 1000) / 10 : 100;
  const label = total ? `${rate.toFixed(1)}%` : "100%";
  return { publisherId, publisherIndex, total, positive, rate, isNewStore: total === 0, label };
}

const publisherIdAt = (index: number) => taskAt(index)?.publisherId ?? "";

function finite(value: unknown): number | null {
  const number = value === null || value === undefined || value === "" ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : null;
}
