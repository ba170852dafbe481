import { yuanText } from "../../rules/money";
import { html, type Markup } from "../common/markup";

/** What is promised: "9元", "9.9元" */
export const promisedText = (cents: number) => `${cents / 100}元`;

/** What prizes add up to: "440元", "12.50元" */
export const totalText = (cents: number) => `${cents % 100 === 0 ? cents / 100 : yuanText(cents)}元`;

export const rateText = (bps: number) => `${bps / 100}%`;

export const percentOf = (count: number, target: number) =>
  Math.min(100, Math.round((100 * count) / Math.max(1, target)));

/** The figures stand beside it, so a screen reader needs no more. */
export const progressBar = (count: number, target: number) =>
  html`<i class="progress" style="--done: ${percentOf(count, target)}%"></i>`;

export const actionButton = (action: string, text: string, look = "btn primary wide") =>
  html`<button type="button" class="${look}" data-feature-action="${action}">${text}</button>`;

export const lockedButton = (text: string, look = "btn small") =>
  html`<button type="button" class="${look}" disabled>${text}</button>`;

export const glyph = (character: string) => html`<i class="glyph" aria-hidden="true">${character}</i>`;

export const emptyCard = (character: string, title: string, line: string) =>
  html`<div class="card empty">${glyph(character)}<b>${title}</b>${line}</div>`;

export const numberedList = (lines: (string | Markup)[]) =>
  html`<ol class="steps growth-steps">${lines.map((line) => html`<li>${line}</li>`)}</ol>`;

/** What only verified accounts are given, and the way to be one */
export const realNameNote = (text: string) =>
  html`<p class="growth-missing">${text} <button type="button" class="link" data-mine-action="real-name">去认证</button></p>`;

/** Why a reward is held or refused, in the server's words */
export const holdNote = (reason = "") => reason !== "" && html`<p class="note">${reason}</p>`;
