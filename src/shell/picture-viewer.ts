import { byId, hide, show } from "../common/dom";
import { closeLayer, openLayer } from "./layers";

/** Shows one picture in full size, over whatever is open. */
export function startPictureViewer() {
  const picture = byId<HTMLImageElement>("taskExampleImage");
  picture.addEventListener("load", () => {
    hide(byId("taskExampleLoading"));
    show(picture);
  });
  picture.addEventListener("error", () => {
    if (picture.getAttribute("src")) byId("taskExampleLoading").textContent = "原图加载失败，请稍后重试。";
  });
  byId("taskExampleClose").addEventListener("click", closePicture);
}

export function openPicture(address: string, title: string) {
  const picture = byId<HTMLImageElement>("taskExampleImage");
  byId("taskExampleTitle").textContent = title;
  byId("taskExampleLoading").textContent = "正在加载原图…";
  show(byId("taskExampleLoading"));
  hide(picture);
  picture.alt = title;
  picture.src = address;
  openLayer(byId("taskExampleViewer"));
  byId("taskExampleViewer").scrollTo(0, 0);
}

function closePicture() {
  closeLayer(byId("taskExampleViewer"));
  byId("taskExampleImage").removeAttribute("src");
}
