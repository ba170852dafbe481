/** Counts navigations, so that a late reply opens or closes something only if the user has not moved on. */
let moves = 0;

/** The user has gone elsewhere: to another tab, layer or view. */
export function moved() {
  moves++;
}

/** Before a wait: `const isStillHere = markPlace(); await …; if (isStillHere()) closeLayer(form);` */
export function markPlace(): () => boolean {
  const then = moves;
  return () => moves === then;
}

/** For a press that opens a screen after a request: of several such presses only the last one opens. */
export function setOut(): () => boolean {
  moved();
  return markPlace();
}
