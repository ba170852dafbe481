/** A new one at each navigation, so that a late reply opens or closes something only if the user has not moved on. */
let place = {};

/** The user has gone elsewhere: to another tab, layer or view. */
export function moved() {
  place = {};
}

/** Before a wait: `const isStillHere = markPlace(); await …; if (isStillHere()) closeLayer(form);` */
export function markPlace(): () => boolean {
  const then = place;
  return () => place === then;
}

/**
 * Opens a question in the midst of a request, and gives what closes it: the user then counts as never having left,
 * unless he has gone elsewhere meanwhile.
 */
export function comeBetween(open: () => void): (close: () => void) => void {
  const before = place;
  open();
  const isStillHere = markPlace();
  return (close) => {
    const isBack = isStillHere();
    close();
    if (isBack) place = before;
  };
}

/** For a press that opens a screen after a request: of several such presses only the last one opens. */
export function setOut(): () => boolean {
  moved();
  return markPlace();
}
