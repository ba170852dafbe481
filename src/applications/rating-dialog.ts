/*
 * Runs the dialog in which a worker rates an approved task with stars and tags. The whole choice
 * lives in `chosen`; `choose` is the way to change it while the dialog is open, and it redraws the
 * controls each time. `openRating` starts from a clean choice, `ratingToSend` gives out the
 * current one, and closing forgets it.
 */
import type { RatingTag, ServerApplication } from "../../contract/applications";
import { MOST_RATING_TAGS, ratingTags } from "../../contract/choices";
import { byId, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { showToast } from "../shell/toast";
import { publisherAvatar } from "../tasks/publishers";
import { starsOf } from "../tasks/ratings";

/**
 * Shared by each opening, so its `tags` array must not be changed in place. Changes build new
 * objects and arrays instead.
 */
const nothingChosen = {
  application: undefined as ServerApplication | undefined,
  stars: 5,
  tags: [] as RatingTag[],
};
let chosen = nothingChosen;

export function startRatingDialog() {
  closesBy(byId("applicationsRatingDialog"), "[data-rating-close]", closeApplicationRating);
  onInside(byId("applicationsRatingStars"), "click", "[data-rating-star]", ({ dataset }) => {
    choose({ stars: Number(dataset.ratingStar) });
  });
  onInside(byId("applicationsRatingTags"), "click", "[data-rating-tag]", ({ dataset }) => {
    const tag = dataset.ratingTag as RatingTag;
    const { tags } = chosen;
    // Removal is tested before the limit, so a chosen tag can still be taken back when the most
    // allowed are chosen.
    if (tags.includes(tag)) choose({ tags: tags.filter((other) => other !== tag) });
    else if (tags.length < MOST_RATING_TAGS) choose({ tags: [...tags, tag] });
    else showToast(`最多选择${MOST_RATING_TAGS}个评价标签`);
  });
}

/** By the server's record, or as a host page has told. */
export const givenStars = ({ id, rating }: ServerApplication) => rating ?? starsOf(id);

export function openRating(application: ServerApplication) {
  const { status, taskSnapshot } = application;
  // Both refusals come before the dialog is touched, so a refused press leaves it as it was.
  if (status !== "approved") return showToast("只有审核通过的任务可以评价");
  if (givenStars(application)) return showToast("该任务已经评价，不能重复提交");
  byId<HTMLImageElement>("applicationsRatingAvatar").src = publisherAvatar(taskSnapshot);
  byId("applicationsRatingTaskName").textContent = taskSnapshot.title;
  choose({ ...nothingChosen, application });
  openLayer(byId("applicationsRatingDialog"));
}

export function closeApplicationRating() {
  // With the application gone, `ratingToSend` returns null after closing.
  chosen = nothingChosen;
  closeLayer(byId("applicationsRatingDialog"));
}

/** The rating as it stands in the open dialog, once it may be sent. */
export function ratingToSend() {
  const { application } = chosen;
  return application && chosen.tags.length > 0 ? { ...chosen, application } : null;
}

function choose(choice: Partial<typeof chosen>) {
  chosen = { ...chosen, ...choice };
  // With 3 stars, buttons 1 to 3 light up, but only the third is marked as checked, since a radio
  // group has one checked choice.
  const { stars, tags } = chosen;
  draw(
    byId("applicationsRatingStars"),
    html`${[1, 2, 3, 4, 5].map(
      (
        value,
      ) => html`<button type="button" role="radio" class="${value <= stars && "on"}" aria-checked="${String(value === stars)}"
  aria-label="${value}星" data-rating-star="${value}">★</button>`,
    )}`,
  );
  draw(
    byId("applicationsRatingTags"),
    html`${ratingTags.map((tag) => html`<button type="button" class="${tags.includes(tag) && "on"}" aria-pressed="${String(tags.includes(tag))}" data-rating-tag="${tag}">${tag}</button>`)}`,
  );
  // The same rule as in `ratingToSend`: a rating needs at least one tag, while stars are preset to
  // 5.
  byId<HTMLButtonElement>("applicationsRatingSubmit").disabled = tags.length === 0;
}
