import { clock, setClock } from "../../base/clock";

const HOUR_MS = 3_600_000;

/**
 * Events that happened before the server's first start. They are played in the order of their time, each with
 * the clock set to its own, so that ids, deadlines and histories agree.
 */
export function newStory() {
  const start = clock.now().getTime();
  const events: { hoursAgo: number; happen: () => Promise<unknown> }[] = [];
  return {
    at(hoursAgo: number, happen: () => Promise<unknown>) {
      events.push({ hoursAgo, happen });
    },
    async play() {
      try {
        for (;;) {
          // An event may plan later ones.
          const next = events.sort((a, b) => b.hoursAgo - a.hoursAgo).shift();
          if (!next) return;
          setClock(new Date(start - next.hoursAgo * HOUR_MS));
          await next.happen();
        }
      } finally {
        setClock(null);
      }
    },
  };
}
