/** The type of a file that is a video by its content, else null: a container of phones and browsers with a video track. */
export function videoType(bytes: Buffer): string | null {
  const head = bytes.toString("latin1", 0, 65_536);
  if (head.startsWith("ftyp", 4) && hasVideoHandler(bytes)) {
    return head.startsWith("qt", 8)
      ? "video/quicktime"
      : head.startsWith("3g", 8)
        ? "video/3gpp"
        : "video/mp4";
  }
  if (head.startsWith("\x1a\x45\xdf\xa3") && /V_(VP[89]|AV1|MPEG)/.test(head)) return "video/webm";
  return null;
}

/** Each track of an MP4 says what it holds in a box "hdlr", which may stand at either end of the file. */
function hasVideoHandler(bytes: Buffer): boolean {
  let at = -1;
  for (let box = 0; box < MOST_HANDLERS; box++) {
    at = bytes.indexOf("hdlr", at + 1);
    if (at < 0) break;
    if (bytes.toString("latin1", at + 12, at + 16) === "vide") return true;
  }
  return false;
}

const MOST_HANDLERS = 100;
