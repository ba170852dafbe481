import { byId, show } from "../common/dom";
import { readStoredJson, store } from "../common/storage";
import { openEntry } from "../shell/entries";
import { drawsItself } from "../shell/redraw";
import { isMyTasksShown } from "./my-tasks";

const POSITION_KEY = "korvel-publisher-floating-create-position-v1";
const SCROLLED_PX = 96;
const TREMBLE_PX = 5;
/** The click that ends a drag is no tap. */
const AFTER_DRAG_MS = 350;

const ball = () => byId("publisherFloatingCreate");

/** Over the list of own tasks: 发布, which can be dragged out of the way, and the way back to the top. */
export function startFloatingButtons() {
  const body = byId("publisherPageBody");
  const followScrolling = () =>
    show(byId("publisherScrollTop"), isMyTasksShown() && body.scrollTop >= SCROLLED_PX);
  drawsItself(byId("publisherPage"), () => {
    show(ball(), isMyTasksShown());
    if (!isMyTasksShown()) followScrolling();
  });
  // Whenever the list comes into sight, and when the phone is turned. Measuring is too dear for every drawing.
  const sizes = new ResizeObserver(() => {
    followScrolling();
    restorePlace();
  });
  for (const element of [ball(), byId("publisherPage")]) sizes.observe(element);
  body.addEventListener("scroll", followScrolling, { passive: true });
  byId("publisherScrollTop").addEventListener("click", () => body.scrollTo({ top: 0, behavior: "smooth" }));
  followDrags();
}

function followDrags() {
  let drag: { from: PointerEvent; left: number; top: number; hasMoved: boolean } | undefined;
  let droppedAt = -Infinity;
  ball().addEventListener("pointerdown", (from) => {
    if (from.button !== 0) return;
    drag = { from, left: ball().offsetLeft, top: ball().offsetTop, hasMoved: false };
    ball().setPointerCapture(from.pointerId);
  });
  ball().addEventListener("pointermove", ({ pointerId, clientX, clientY }) => {
    if (drag?.from.pointerId !== pointerId) return;
    const [dx, dy] = [clientX - drag.from.clientX, clientY - drag.from.clientY];
    drag.hasMoved ||= Math.hypot(dx, dy) >= TREMBLE_PX;
    if (!drag.hasMoved) return;
    // On a desktop the frame may be drawn smaller than it is.
    const scale = ball().getBoundingClientRect().width / ball().offsetWidth;
    const { left, top, width, height } = room();
    const place = { x: (drag.left + dx / scale - left) / width, y: (drag.top + dy / scale - top) / height };
    store(POSITION_KEY, JSON.stringify(placeAt(place)));
  });
  for (const type of ["pointerup", "pointercancel"]) {
    ball().addEventListener(type, ({ timeStamp }) => {
      if (drag?.hasMoved) droppedAt = timeStamp;
      drag = undefined;
    });
  }
  ball().addEventListener("click", ({ timeStamp }) => {
    if (timeStamp - droppedAt >= AFTER_DRAG_MS) openEntry("publish");
  });
}

/** Where the ball's upper left corner may stand. */
function room() {
  const { clientWidth, clientHeight } = byId("publisherPage");
  const inset = getComputedStyle(ball()).getPropertyValue("--kvl-safe-bottom");
  const safeBottom = Math.max(0, Number.parseFloat(inset) || 0);
  const [left, top, size] = [10, 62, ball().offsetWidth];
  return {
    left,
    top,
    width: Math.max(1, clientWidth - size - 10 - left),
    height: Math.max(1, clientHeight - size - 18 - safeBottom - top),
  };
}

/** In fractions of the room, so that the place holds on another size of screen. */
function placeAt(wanted: { x: number; y: number }) {
  const inside = (fraction: number) => Math.min(1, Math.max(0, fraction));
  const [x, y] = [inside(wanted.x), inside(wanted.y)];
  const { left, top, width, height } = room();
  // The style sheet places the ball by its right and bottom edge. With all four set, it would be stretched.
  const loose = { right: "auto", bottom: "auto" };
  Object.assign(ball().style, { ...loose, left: `${left + x * width}px`, top: `${top + y * height}px` });
  return { x, y };
}

function restorePlace() {
  if (!ball().offsetParent) return;
  const { x, y }: { x?: unknown; y?: unknown } = readStoredJson(POSITION_KEY) ?? {};
  if (typeof x === "number" && typeof y === "number") placeAt({ x, y });
}
