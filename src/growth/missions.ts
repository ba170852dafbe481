import type { Benefit } from "../../contract/benefits";
import { chinaDay } from "../../rules/china-time";
import { api } from "../client/api";
import { remote } from "../client/remote";
import { html } from "../common/markup";
import { serverNow } from "../common/server-time";
import { lockedButton } from "./parts";

export const today = () => chinaDay(new Date(serverNow()));

/** We know the server's clock to a second or two: what is read just after midnight may still be yesterday's. */
const CLOCK_DOUBT_MS = 2000;

/** The newcomer and the daily missions, and the day of which they tell */
export const missions = remote(
  async () => {
    const day = chinaDay(new Date(serverNow() - CLOCK_DOUBT_MS));
    return { day, items: (await api("GET /benefits")).items };
  },
  { day: "", items: [] },
);

export const areOfYesterday = () => missions.isRead && missions.value.day !== today();

export const newcomerMissions = () => missions.value.items.filter(({ type }) => type === "newcomer");

/** A new day shows at once, before the server has told of it. */
export function dailyMissions(): Benefit[] {
  const daily = missions.value.items.filter(({ type }) => type === "daily");
  if (!areOfYesterday()) return daily;
  return daily.map((mission) => (mission.claimable ? mission : { ...mission, claimed: false, progress: 0 }));
}

export function takeMission(changed: Benefit) {
  const items = missions.value.items.map((mission) => (mission.id === changed.id ? changed : mission));
  missions.set({ ...missions.value, items });
}

export const rewardsCents = (all: Benefit[]) => all.reduce((sum, { rewardCents }) => sum + rewardCents, 0);

export const progressText = ({ progress, target }: Benefit) => `${Math.min(progress, target)}/${target}`;

export function missionButton({ id, claimed, claimable, needsRealName, progress, target }: Benefit) {
  if (claimed) return lockedButton("已领取");
  if (needsRealName && progress >= target) return lockedButton("待实名");
  if (!claimable) return lockedButton("未完成");
  return html`<button type="button" class="btn small soft" data-real-benefit="${id}">立即领取</button>`;
}
