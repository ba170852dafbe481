/*
 * Sends pictures and videos of a chat in the background. A medium that passes the size check joins
 * a module-wide list with a local preview, is turned into a data address, and is then posted by a
 * keyed write. The screen is redrawn as its progress or its place in the list changes. It leaves
 * the list once it is sent, refused or found unreadable; after another failure it stays, with no
 * share, and can go through the send step again.
 */
import { api, isRefusal } from "../backend/api";
import { keyedWrite, requestKey } from "../backend/keyed-writes";
import { statusMessage } from "../common/problem";
import { dataUrlOf, shrinkPicture } from "../shell/pictures";
import { redraw } from "../shell/redraw";
import { notify, showToast } from "../shell/toast";
import { keepSent, readOn, type Thread } from "./thread";

/** A picture or video on its way, or waiting for another try. */
export interface Outgoing {
  key: string;
  thread: Thread;
  type: keyof typeof kinds;
  previewUrl: string;
  /** As a data address */
  content: Promise<string>;
  /** How much of it has been sent; nothing after a failure */
  share: number | undefined;
}

const kinds = {
  image: { name: "图片", megabytes: 8 },
  video: { name: "视频", megabytes: 30 },
};

/**
 * Removal puts a new array here instead of changing the old one, so forgetOutgoing can walk the
 * list while its entries are dropped.
 */
let outgoing: Outgoing[] = [];

export const outgoingOf = (thread: Thread) => outgoing.filter((medium) => medium.thread === thread);
export const outgoingByKey = (key: string | undefined) => outgoing.find((medium) => medium.key === key);
export const forgetOutgoing = () => outgoing.forEach(dropOutgoing);

/** Shows it at once and sends it behind: the user may write on, or leave. */
export function sendMedium(thread: Thread, type: Outgoing["type"], file: File) {
  const { name, megabytes } = kinds[type];
  // The limit applies to the file as chosen, before shrinking. A picture of exactly 8 * 1024 *
  // 1024 = 8388608 bytes passes, and one byte more is turned away.
  if (file.size > megabytes * 1024 * 1024) return showToast(`${name}不能超过${megabytes}MB`);
  // A moving picture would stand still as a JPEG.
  const small = type === "image" && file.type !== "image/gif" ? shrinkPicture(file) : Promise.resolve(file);
  // Kept as a promise on the medium, so a later try awaits the same result and does not read the
  // file again.
  const content = small.then(dataUrlOf);
  const medium = {
    key: requestKey(type),
    thread,
    type,
    previewUrl: URL.createObjectURL(file),
    content,
    share: 0,
  };
  outgoing.push(medium);
  redraw();
  content.then(
    () => send(medium),
    () => {
      dropOutgoing(medium);
      showToast(`${name}读取失败，请重新选择`);
    },
  );
}

export async function send(medium: Outgoing) {
  const { key, thread, type } = medium;
  const { name } = kinds[type];
  const tidyUp = () => {
    dropOutgoing(medium);
    readOn(thread).catch(() => {});
  };
  const onProgress = (share: number | undefined) => {
    medium.share = share;
    redraw();
  };
  onProgress(0);
  const content = await medium.content;
  // The medium may have been dropped during the wait, for instance by forgetOutgoing; then nothing
  // is posted.
  if (!outgoing.includes(medium)) return;
  try {
    const { message } = await keyedWrite(
      { prefix: "chat-media", scope: [key], name: `${name}发送`, tidyUp },
      (clientRequestId) =>
        api("POST /conversations/:id/messages", {
          id: thread.id,
          body: { type, content, clientRequestId },
          onProgress,
        }),
    );
    // Taken out before the stored message is added, so the two are not listed side by side.
    dropOutgoing(medium);
    showToast(`${name}已发送`);
    keepSent(thread, message);
  } catch (error) {
    // Only a refusal ends the medium. After other errors it keeps its key and content for the next
    // try.
    if (isRefusal(error)) dropOutgoing(medium);
    else onProgress(undefined);
    notify(statusMessage(error));
  }
}

export function dropOutgoing(medium: Outgoing) {
  URL.revokeObjectURL(medium.previewUrl);
  outgoing = outgoing.filter((other) => other !== medium);
  redraw();
}
