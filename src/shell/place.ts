/** Replies come late. What follows one may only open, close or turn something while the user is still there. */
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

/** For a press that opens something only after a wait: of several such presses the last one counts. */
export function setOut(): () => boolean {
  moved();
  return markPlace();
}
