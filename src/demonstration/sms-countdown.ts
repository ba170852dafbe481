/*
 * Counts down the wait before another code can be requested, redrawing at every second so that the
 * button's text follows.
 */
import { redraw } from "../shell/redraw";

const WAIT_SECONDS = 60;

/** Unset until the first code is sent */
let secondsLeft: number | undefined;
let timer: number | undefined;

export function startSmsCountdown(seconds = WAIT_SECONDS) {
  // Drops a tick that is still waiting; otherwise a restart would leave two countdowns running at
  // once.
  clearTimeout(timer);
  secondsLeft = seconds;
  if (seconds > 0) timer = window.setTimeout(() => startSmsCountdown(seconds - 1), 1000);
  redraw();
}

export const isSmsCountingDown = () => Boolean(secondsLeft);

export function smsButtonText(): string {
  if (secondsLeft === undefined) return "获取验证码";
  return secondsLeft > 0 ? `${secondsLeft}秒后重发` : "重新获取";
}
