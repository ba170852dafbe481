import cluster, { type Worker } from "node:cluster";
import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { CannotStart } from "../base/cannot-start";
import { tellOutage } from "../base/outages";

// Together 45 database connections, so that two servers fit into the 100 that PostgreSQL allows by default.
export const SWEEP_CONNECTIONS = 5;
export const connectionsOfEach = (processes: number) => Math.max(2, Math.floor(40 / processes));

/** The processes that answer requests, all on one port. One that crashes is replaced. */
export function startProcesses(count: number) {
  // Each takes its connections itself. The first process would hand them over one by one, and wait for an answer each
  // time: whoever came while a crowd did would stand outside for seconds.
  cluster.schedulingPolicy = cluster.SCHED_NONE;
  cluster.setupPrimary({
    exec: fileURLToPath(new URL("serve.ts", import.meta.url)),
    execArgv: ["--import", "tsx"],
  });
  cluster.on("message", (_process, { outage }) => outage && tellOutage(outage));
  // The first one loads while the database starts; the others join once it answers.
  const first = load();
  let stopping = false;
  return {
    /** False when not even the first one can answer. */
    async serve(databaseUrl: string): Promise<boolean> {
      const process = await first;
      // Nothing else tells of it where the machine's memory ran out.
      if (process.isDead()) throw new CannotStart("The first process died while it loaded.");
      const listens = once(process, "listening").then(() => true);
      const ends = once(process, "exit").then(() => false);
      process.send(databaseUrl);
      if (!(await Promise.race([listens, ends]))) return false;

      const add = async () => {
        const another = await load();
        if (!another.isDead()) another.send(databaseUrl);
      };
      cluster.on("exit", ({ process }) => {
        if (stopping) return;
        console.error(`process ${process.pid} ended, another takes its place`);
        void add();
      });
      for (let others = 1; others < count; others++) void add();
      return true;
    },
    async stop() {
      stopping = true;
      const running = Object.values(cluster.workers ?? {}) as Worker[];
      const ended = running.map((process) => once(process, "exit"));
      for (const { process } of running) process.kill("SIGTERM");
      await Promise.all(ended);
    },
  };
}

/** Waits until it has loaded or died. */
async function load(): Promise<Worker> {
  // Unpacked pictures come and go in many threads, and glibc keeps what each thread has used: this lets them share it.
  const process = cluster.fork({ MALLOC_ARENA_MAX: "2" });
  await Promise.race([once(process, "message"), once(process, "exit")]);
  return process;
}
