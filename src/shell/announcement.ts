/*
 * Builds the markup for published announcements, as a card in a list and as a full text. Both take
 * the same three fields, and the caller supplies the card's attributes, which decide what a press
 * does.
 */
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { dotted } from "./dotted";

/** What the platform publishes looks the same to everybody, wherever they read it. */
interface Announcement {
  date: string;
  title: string;
  summary: string;
}

/** In a list: opens the full text. */
export function announcementCard(
  { date, title, summary }: Announcement,
  attributes: Markup,
  way = "查看全文",
): Markup {
  return html`<button type="button" class="card announcement-card" ${attributes}>${[
    html`<small>${date}</small>`,
    html`<b>${title}</b>`,
    html`<span class="fine">${summary}</span>`,
    html`<i class="link">${way}${icon("next", "small")}</i>`,
  ]}</button>`;
}

export function announcementText({
  date,
  title,
  summary,
  content,
}: Announcement & { content: string }): Markup {
  // With empty content the summary becomes the text. The comparison below then finds the two equal
  // and leaves out the summary note, so the same words are not shown twice.
  const text = content || summary;
  return html`<article class="card announcement-card">${[
    html`<h2>${title}</h2>`,
    html`<small>${dotted("榕帆集运营团队", date)}</small>`,
    summary && summary !== text && html`<p class="note info">${summary}</p>`,
    html`<p class="lines">${text}</p>`,
  ]}</article>`;
}
