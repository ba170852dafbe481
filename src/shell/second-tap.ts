const DOUBLE_TAP_MS = 400;
/** Nobody has read a record that moved under the finger sooner than this. */
const NEXT_RECORD_MS = 1000;
/** How far the two taps of a double tap may lie apart */
const REACH_PX = 32;

let lastTap: DOMRect | undefined;

export function followTaps() {
  const remember = ({ clientX, clientY }: PointerEvent) => {
    lastTap = new DOMRect(clientX - REACH_PX, clientY - REACH_PX, 2 * REACH_PX, 2 * REACH_PX);
  };
  document.addEventListener("pointerdown", remember, { capture: true });
}

/**
 * Covers a place, so that the second tap of a double tap does not press what the first has brought there: the
 * place of something that closes, else that of the finger. Elsewhere the screen works at once, and a tap there
 * shows that the user has moved on.
 */
export function catchSecondTap(closing?: Element, ms = DOUBLE_TAP_MS) {
  const place = closing?.getBoundingClientRect() ?? lastTap;
  lastTap = undefined;
  if (!place) return;
  const { left, top, width, height } = place;
  const cover = document.createElement("div");
  cover.className = "second-tap";
  cover.style.cssText = `left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  document.body.append(cover);
  document.addEventListener("pointerdown", ({ target }) => target === cover || cover.remove(), {
    once: true,
  });
  setTimeout(() => cover.remove(), ms);
}

/**
 * For the end of something slow. By then the finger may press something else, which must not be covered. Where the
 * next record's control has come to lie under it, the user needs time to see that.
 */
export function secondTapCatcher(isNextRecord: (pressed: Element) => boolean): () => void {
  const first = lastTap;
  return () => {
    if (!first || !lastTap) return;
    const { x, y } = lastTap;
    if (Math.hypot(x - first.x, y - first.y) > REACH_PX) return;
    const under = document.elementFromPoint(x + REACH_PX, y + REACH_PX);
    catchSecondTap(undefined, under && isNextRecord(under) ? NEXT_RECORD_MS : DOUBLE_TAP_MS);
  };
}
