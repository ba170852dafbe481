/** In a large view the app stands as a phone in the middle of the window, scaled down where it must be. */
const WIDTH = 390;
const HEIGHT = 844;
const GUTTER = 36;

export function startPreview() {
  syncDesktopPreview();
  window.addEventListener("resize", syncDesktopPreview);
}

function syncDesktopPreview() {
  const { style } = document.documentElement;
  // As in frame.css. A phone on its side is wide, and so is a window that is zoomed in to be read.
  if (window.innerWidth < 700 || window.innerHeight < 600) {
    for (const name of ["scale", "stage-width", "stage-height"]) style.removeProperty(`--preview-${name}`);
    return;
  }
  const scale = previewScale(window.innerWidth, window.innerHeight);
  style.setProperty("--preview-scale", scale.toFixed(5));
  style.setProperty("--preview-stage-width", `${(WIDTH * scale).toFixed(2)}px`);
  style.setProperty("--preview-stage-height", `${(HEIGHT * scale).toFixed(2)}px`);
}

function previewScale(viewWidth: number, viewHeight: number): number {
  return Math.min(1, Math.max(1, viewWidth - GUTTER) / WIDTH, Math.max(1, viewHeight - GUTTER) / HEIGHT);
}
