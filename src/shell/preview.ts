/** On a wide view the app stands as a phone in the middle of the window, scaled down where it must be. */
const WIDTH = 390;
const HEIGHT = 844;
const GUTTER = 36;

export function startPreview() {
  syncDesktopPreview();
  window.addEventListener("resize", syncDesktopPreview);
}

function syncDesktopPreview() {
  const { style } = document.documentElement;
  if (window.innerWidth < 700) {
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
