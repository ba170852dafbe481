import { PICTURE_PIXELS, UNREADABLE_PICTURE } from "../../contract/choices";
import { byId } from "../common/dom";

/** The thumbnail address of a picture on our server; other addresses are returned unchanged. */
export function tileAddress(address: string): string {
  return /\/api\/v1\/files\/(pictures|downloads)\/[\w-]+$/.test(address) ? `${address}?size=tile` : address;
}

/** Where an avatar cannot be had, the browser would draw its sign of a broken picture: the circle stays empty instead. */
export function startAvatars() {
  document.addEventListener(
    "error",
    ({ target }) => {
      const picture = target as Element;
      // The first of its classes: so the next `draw` puts a new picture there, where it would only take the class away.
      if (picture.matches?.(".avatar img:not(.missing), .chat-avatar:not(.missing)"))
        picture.className = `missing ${picture.className}`;
    },
    true,
  );
  // Also when the same element has been given somebody else's.
  document.addEventListener("load", ({ target }) => (target as Element).classList.remove("missing"), true);
  window.addEventListener("online", () => {
    for (const picture of document.querySelectorAll("img.missing"))
      picture.setAttribute("src", picture.getAttribute("src") ?? "");
  });
}

/** Opens the file picker, so that the same file can be chosen again. */
export function openPicker(id: string) {
  const picker = byId<HTMLInputElement>(id);
  picker.value = "";
  picker.click();
}

const sizes = {
  /** Avatars, chat pictures, evidence: they travel inside a request, in at most 760,000 characters. */
  evidence: { longEdge: 1100, qualities: [0.7, 0.5, 0.38], maxBytes: 569_000, untouchedBytes: 0 },
  /** What is uploaded, and on which small print must stay readable. */
  proof: { longEdge: 2400, qualities: [0.82, 0.68, 0.52], maxBytes: 8_249_000, untouchedBytes: 0 },
  /**
   * Of a task's step: thirty of them travel in one request of 30 MB. A small one stays as it is, because it may be a
   * code that has to be scanned.
   */
  step: { longEdge: 2400, qualities: [0.82, 0.68, 0.52], maxBytes: 740_000, untouchedBytes: 300_000 },
};
export type PictureSize = keyof typeof sizes;

/** A long screenshot is made no narrower than this while there is room for it. */
const READABLE_EDGE = 750;
/** The longest canvas of an old phone */
const CANVAS_EDGE = 16_000;

/** Shrinks a picture on the device to a JPEG that its request has room for. */
export async function shrinkPicture(file: Blob, size: PictureSize = "evidence"): Promise<Blob> {
  // Some web views tell no type: then the content decides.
  if (file.type && !file.type.startsWith("image/")) throw new Error("请选择图片文件");
  const { longEdge, qualities, maxBytes, untouchedBytes } = sizes[size];
  const picture = await decoded(file);
  const isTaken =
    /^image\/(jpeg|png|webp)$/.test(file.type) &&
    picture.naturalWidth * picture.naturalHeight <= PICTURE_PIXELS;
  if (file.size <= untouchedBytes && isTaken) return file;
  for (const factor of factorsToTry(picture.naturalWidth, picture.naturalHeight, longEdge)) {
    const canvas = drawnSmaller(picture, factor);
    for (const quality of qualities) {
      const jpeg = await new Promise<Blob | null>((done) => canvas.toBlob(done, "image/jpeg", quality));
      if (jpeg && jpeg.size <= maxBytes) return jpeg;
    }
  }
  throw new Error("图片压缩后仍过大，请选择较小图片");
}

async function decoded(file: Blob): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = URL.createObjectURL(file);
  try {
    await picture.decode();
    return picture;
  } catch {
    throw new Error(UNREADABLE_PICTURE);
  } finally {
    URL.revokeObjectURL(picture.src);
  }
}

/**
 * Scale factors, from the one at which the short edge stays readable down to the one at which the long edge fits; below
 * that for a picture so rich in detail that it would be refused.
 */
function factorsToTry(width: number, height: number, longEdge: number): number[] {
  const [short, long] = [Math.min(width, height), Math.max(width, height)];
  const fitting = Math.min(1, longEdge / long);
  const readable = Math.min(
    1,
    READABLE_EDGE / short,
    CANVAS_EDGE / long,
    Math.sqrt(PICTURE_PIXELS / short / long),
  );
  const factors: number[] = [];
  for (let factor = readable; factor > fitting; factor *= 0.75) factors.push(factor);
  return [...factors, fitting, fitting * 0.75, fitting * 0.5];
}

function drawnSmaller(picture: HTMLImageElement, factor: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(picture.naturalWidth * factor));
  canvas.height = Math.max(1, Math.round(picture.naturalHeight * factor));
  const context = canvas.getContext("2d");
  if (!context) throw new Error(UNREADABLE_PICTURE);
  // A JPEG has no transparency: what is clear would turn black.
  context.fillStyle = "#fff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = "high";
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** The form in which a picture travels inside a request. */
export function dataUrlOf(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error("图片读取失败"));
    reader.readAsDataURL(file);
  });
}
