import { dropDraft, keepDraft, readDrafts } from "../client/drafts";
import { randomHex } from "../common/random-hex";
import { dataUrlOf } from "../shell/pictures";

/**
 * Until the server has a step's picture, the step names one that is held here. They are stored apart from their
 * forms, which are stored again at every keystroke.
 */
const held = new Map<string, Picture>();

interface Picture {
  blob: Blob;
  address: string;
  /** Once a host has read it */
  dataUrl?: string;
}

const PREFIX = "step-picture:";

export const isHeld = (asset: string) => asset.startsWith(PREFIX);

/** Gives the name by which a step has it. */
export function holdPicture(blob: Blob): string {
  const name = PREFIX + randomHex(8);
  hold(name, blob);
  void keepDraft(name, { name, blob });
  return name;
}

function hold(name: string, blob: Blob) {
  held.set(name, { blob, address: URL.createObjectURL(blob) });
}

export async function restorePictures(isWanted: (name: string) => boolean) {
  for (const stored of await readDrafts(PREFIX)) {
    const { name, blob } = Object(stored);
    if (blob instanceof Blob && isWanted(name)) hold(name, blob);
  }
}

/** Empty for a picture that the device has lost. */
export const shownAddress = (asset: string) => (isHeld(asset) ? (held.get(asset)?.address ?? "") : asset);

/** As a host can send it: the server knows no address of this page. */
export function addressForHost(asset: string): string {
  const picture = held.get(asset);
  if (!picture) return shownAddress(asset);
  // Ten large ones hold an old phone up for seconds, and a host may read the form at every change.
  picture.dataUrl ||= dataUrlAtOnce(picture);
  return picture.dataUrl;
}

/** Hosts read the form without waiting. Empty for a picture whose file the device has lost. */
function dataUrlAtOnce({ blob, address }: Picture): string {
  const request = new XMLHttpRequest();
  request.open("GET", address, false);
  request.overrideMimeType("text/plain; charset=x-user-defined");
  try {
    request.send();
  } catch {
    return "";
  }
  // That charset puts each byte into the lower half of a letter.
  const bytes = request.responseText.replace(/[^\0-\xff]/g, (letter) =>
    String.fromCharCode(letter.charCodeAt(0) & 0xff),
  );
  return `data:${blob.type};base64,${btoa(bytes)}`;
}

export async function sentAddress(asset: string): Promise<string> {
  const picture = held.get(asset);
  return picture ? dataUrlOf(picture.blob) : asset;
}

export function dropPicturesBut(isUsed: (name: string) => boolean) {
  for (const [name, { address }] of held) {
    if (isUsed(name)) continue;
    URL.revokeObjectURL(address);
    held.delete(name);
    void dropDraft(name);
  }
}

export function forgetHeldPictures() {
  for (const { address } of held.values()) URL.revokeObjectURL(address);
  held.clear();
}
