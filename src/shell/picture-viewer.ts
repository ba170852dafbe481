/*
 * Shows pictures one at a time in a single shared layer. A press on a tile, or a direct call of
 * `openPicture`, sets the title, the waiting text and the address; the image's own load and error
 * events then decide whether the picture or a failure message is seen. Those listeners are
 * attached in `startPictureViewer`, which has to run before the first opening.
 */
import { byId, hide, onInside, show } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { closeLayer, openLayer } from "./layers";
import { tileAddress } from "./pictures";

/** Shows one picture in full size, over whatever is open. */
export function startPictureViewer() {
  const picture = byId<HTMLImageElement>("taskExampleImage");
  picture.addEventListener("load", () => {
    hide(byId("taskExampleLoading"));
    show(picture);
  });
  picture.addEventListener("error", () => {
    // After `closePicture` there is no address, and an error that arrives then must not write its
    // message.
    if (picture.getAttribute("src")) byId("taskExampleLoading").textContent = "原图加载失败，请稍后重试。";
  });
  byId("taskExampleClose").addEventListener("click", closePicture);
  onInside(document.body, "click", "[data-view-picture]", (tile) =>
    openPicture(tile.dataset.viewPicture ?? "", tile.querySelector("img")?.alt ?? ""),
  );
}

/** A thumbnail that opens the viewer. It needs no listener. */
export function pictureTile(address: string, name: string): Markup {
  return html`<button type="button" class="tile" data-view-picture="${address}"><img src="${tileAddress(address)}" alt="${name}"></button>`;
}

/** The thumbnails of a message's attachments */
export function pictureTiles(addresses: string[], name: string): Markup | false {
  const tiles = addresses.map((address, position) => pictureTile(address, `${name}${position + 1}`));
  // An empty list gives `false`, so no empty wrapper is made.
  return tiles.length > 0 && html`<div class="tiles stored-pictures">${tiles}</div>`;
}

export function openPicture(address: string, title: string) {
  const picture = byId<HTMLImageElement>("taskExampleImage");
  byId("taskExampleTitle").textContent = title;
  byId("taskExampleLoading").textContent = "正在加载原图…";
  show(byId("taskExampleLoading"));
  hide(picture);
  picture.alt = title;
  // Set after the hiding above, because the load listener is what reveals the picture again.
  picture.src = address;
  openLayer(byId("taskExampleViewer"));
  byId("taskExampleViewer").scrollTo(0, 0);
}

function closePicture() {
  closeLayer(byId("taskExampleViewer"));
  byId("taskExampleImage").removeAttribute("src");
}
