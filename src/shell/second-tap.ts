const DOUBLE_TAP_MS = 400;

/**
 * Covers the place of something that is about to close, so that the second tap of a double tap does not press
 * what lies beneath. Elsewhere the screen works at once, and a tap there shows that the user has moved on.
 */
export function catchSecondTap(closing: Element) {
  const { left, top, width, height } = closing.getBoundingClientRect();
  const cover = document.createElement("div");
  cover.className = "second-tap";
  cover.style.cssText = `left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  document.body.append(cover);
  document.addEventListener("pointerdown", ({ target }) => target === cover || cover.remove(), {
    once: true,
  });
  setTimeout(() => cover.remove(), DOUBLE_TAP_MS);
}
