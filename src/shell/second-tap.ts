const DOUBLE_TAP_MS = 400;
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
export function catchSecondTap(closing?: Element) {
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
  setTimeout(() => cover.remove(), DOUBLE_TAP_MS);
}

/** For the end of something slow. By then the finger may press something else, which must not be covered. */
export function secondTapCatcher(): () => void {
  const first = lastTap;
  return () => {
    if (!first || !lastTap) return;
    if (Math.hypot(lastTap.x - first.x, lastTap.y - first.y) <= REACH_PX) catchSecondTap();
  };
}
