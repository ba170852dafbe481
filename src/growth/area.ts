import "./basic-server";
import "./growth.css";
import { chinaDay } from "../../rules/china-time";
import { addHours } from "../../rules/deadlines";
import type { Area } from "../client/area";
import { invite } from "../client/invitation";
import { refresh } from "../client/remote";
import { session } from "../client/session";
import { readAnew } from "../client/synchronise";
import { byId } from "../common/dom";
import { serverNow } from "../common/server-time";
import { everySecond } from "../shell/every-second";
import { areOfLastMonth, boards, prizeRules } from "./boards";
import { claimActions } from "./claims";
import { tickDailyView } from "./daily-view";
import { featurePage } from "./feature-page";
import { areOfYesterday, missions } from "./missions";
import { resetFriendFilter } from "./records-view";
import { revealAction, startRedPacket } from "./red-packet";
import { startShareSheet } from "./share-sheet";
import { growthEntries, openFeaturePage, startWays } from "./ways";

/** What the platform pays for coming, staying and bringing friends. Nothing of it is read before its page opens. */
export const growth: Area = {
  start() {
    featurePage.start();
    startWays();
    startShareSheet();
    startRedPacket();
    everySecond(byId("featurePage"), tickDailyView);
  },
  actions: [...claimActions, revealAction],
  entries: growthEntries,
  // Each app reads its news in a rhythm of its own, so midnight does not bring them all to the server at once.
  async readNews() {
    const kind = featurePage.shown()?.kind;
    const reads = [(kind === "newbie" || kind === "daily" || areOfYesterday()) && missions.read()];
    await Promise.all([...reads, areOfLastMonth() && refresh(boards, invite)]);
  },
  forget: resetFriendFilter,
  host: {
    openFeaturePage,
    korvelDailyPeriodKey: (resetHour: unknown = 0, instant: Date | number | string = serverNow()) =>
      chinaDay(addHours(new Date(instant), -Math.max(0, Number(resetHour) || 0))),
    korvelRealApi: {
      /** The whole account as it is by now, with what only the growth pages read */
      async syncBenefits() {
        if (session()) await Promise.all([readAnew(), refresh(missions, invite, boards, prizeRules)]);
      },
    },
  },
  hostState: () => ({
    benefits: missions.value.items,
    invite: invite.value,
    leaderboard: boards.value,
    rewardConfigurations: prizeRules.value,
  }),
};
