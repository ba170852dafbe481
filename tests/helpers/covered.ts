/**
 * Runs in the page. Names the texts and controls that are shown and yet lie under something else, also when they are
 * scrolled to the middle of their screen.
 */
export function findCovered(): string[] {
  const controls = "button, a, input, select, textarea";
  // One poster of a carousel fades into the next.
  const isFading = (element: Element) => element.closest(".poster:not(.on)") !== null;
  const isShown = (element: Element) =>
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) && !isFading(element);

  /** Tabs and opened layers may lie under the top layer. What is shown without being a layer may not. */
  function isBeneathTopLayer(element: Element) {
    const shutOut = element.closest("[inert]");
    return shutOut && !shutOut.matches(":is(.screen, .sheet, .dialog):not([style*='--layer'])");
  }

  function boxOf(element: Element) {
    if (element.matches(controls)) return element.getClientRects()[0];
    const text = [...element.childNodes].find((node) => node instanceof Text && node.data.trim());
    if (!text) return undefined;
    const range = document.createRange();
    range.selectNode(text);
    // Of a long text, the middle line is the one that is scrolled into view.
    const lines = range.getClientRects();
    return lines[Math.floor(lines.length / 2)];
  }

  function hides(cover: Element, element: Element) {
    if (cover.contains(element) || element.contains(cover)) return false;
    // Messages go by themselves, the console's drawer is opened over its page, and a small button is dragged away.
    if (cover.closest(".toast, #submitSuccess, .kvl-admin-drawer")?.contains(element) === false) return false;
    const ball = cover.closest<HTMLElement>("#publisherFloatingCreate");
    if (ball && Math.max(ball.offsetWidth, ball.offsetHeight) < 100) return false;
    const { backgroundColor, backgroundImage } = getComputedStyle(cover);
    const isPainted = backgroundColor !== "rgba(0, 0, 0, 0)" || backgroundImage !== "none";
    return isShown(cover) && (isPainted || cover.matches("img, video"));
  }

  function coverOf(element: Element) {
    const box = boxOf(element);
    if (!box) return undefined;
    const stack = document.elementsFromPoint(box.left + box.width / 2, box.top + box.height / 2);
    return stack.slice(0, Math.max(0, stack.indexOf(element))).find((cover) => hides(cover, element));
  }

  const all = [...document.body.querySelectorAll(":not(svg *)")];
  const shown = all.filter((element) => isShown(element) && !isBeneathTopLayer(element) && boxOf(element));
  const places = all.map((element) => ({ element, left: element.scrollLeft, top: element.scrollTop }));
  places.push({ element: document.documentElement, left: scrollX, top: scrollY });

  // The browser finds at a point only what takes taps.
  const inert = all.filter((element) => element.hasAttribute("inert"));
  for (const element of inert) element.removeAttribute("inert");
  const style = document.head.appendChild(document.createElement("style"));
  style.textContent = "* { pointer-events: auto !important; }";

  const covered = shown.flatMap((element) => {
    element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
    const cover = coverOf(element);
    const name = element.textContent?.trim().slice(0, 40) || element.outerHTML.slice(0, 100);
    return cover ? [`${name} under ${cover.outerHTML.slice(0, 100)}`] : [];
  });

  style.remove();
  for (const element of inert) element.setAttribute("inert", "");
  for (const { element, left, top } of places) {
    if (element.scrollLeft !== left || element.scrollTop !== top)
      element.scrollTo({ left, top, behavior: "instant" });
  }
  return covered;
}
