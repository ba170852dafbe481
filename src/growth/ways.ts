/*
 * Routes entries, notification rewards, taps and tabs to the growth pages. A way in goes through
 * beginWith, which takes a page key and a first view; a step onward goes through openSubpage,
 * which takes just a view. growthEntries is looked up by entry name, while startWays listens on
 * the feature page and finds what to run in byAction or byTab from the tapped element's data
 * attributes. Rules and previous rankings depend on the page key shown at the time of the tap.
 */
import { byId, onInside } from "../common/dom";
import { copyText } from "../shell/copy";
import { type Entries, openEntry } from "../shell/entries";
import { closeAllLayers } from "../shell/layers";
import { showTab } from "../shell/tabs";
import { benefitView } from "./benefit-view";
import { dailyView } from "./daily-view";
import { beginWith, openSubpage, type PageKey, shownPageKey } from "./feature-page";
import { casesView, guideView } from "./guide-views";
import { hubView, invitationRulesView } from "./hub-view";
import { inviteCode } from "./invitations";
import { newbieView } from "./newbie-view";
import { milestonesView, previousRankingView, rankingView } from "./promotion-views";
import { filterFriends, recordsView, resetFriendFilter } from "./records-view";
import { openRedPacket } from "./red-packet";
import { chooseRewardTab, previousRewardsView, rewardRulesView, rewardView } from "./reward-views";
import { openShareSheet } from "./share-sheet";

/** The ways into the growth pages and from one to another. */
const mainViews = { newbie: newbieView, reward: rewardView, invite: hubView, daily: dailyView };

/**
 * Object.keys lists own keys alone, so a name such as "toString" from a data attribute does not
 * pass.
 */
const isPageKey = (key: string): key is PageKey => Object.keys(mainViews).includes(key);

/**
 * A key that is not in mainViews, the empty one included, opens nothing.
 */
export function openFeaturePage(key: string) {
  if (isPageKey(key)) beginWith(key, mainViews[key]);
}

export const growthEntries: Entries = {
  newbie: () => openFeaturePage("newbie"),
  daily: () => openFeaturePage("daily"),
  // `rank` leads to the reward page; the `reward` entry below takes the kind of a reward instead
  // and mostly ends on the invite page.
  rank: () => openFeaturePage("reward"),
  invite: () => openFeaturePage("invite"),
  "invite-records": () => beginWith("invite", recordsView),
  "promotion-income": () => beginWith("invite", recordsView),
  "promotion-ranking": () => beginWith("invite", rankingView),
  reward: ({ id }) => openReward(id),
};

/** Where the reward of which a notification tells is claimed, or has arrived */
function openReward(kind = "") {
  if (kind === "paid") return void openEntry("income-wallet");
  const views = { growth: milestonesView, ranking: rankingView, leader_subsidy: benefitView("leader") };
  // A kind without a view of its own falls back to the hub. So "red_packet" shows the hub first
  // and then has the packet opened on top of it.
  beginWith("invite", new Map(Object.entries(views)).get(kind) ?? hubView);
  if (kind === "red_packet") openRedPacket();
}

const isInviting = () => shownPageKey() === "invite";

const byAction: Partial<Record<string, (data: DOMStringMap) => unknown>> = {
  hall() {
    closeAllLayers();
    showTab("hall");
  },
  "open-feature": ({ featureTarget = "" }) => openFeaturePage(featureTarget),
  "copy-code": () => copyText(inviteCode(), "邀请码已复制"),
  share: openShareSheet,
  "open-login-packet": openRedPacket,
  "open-rules": () => openSubpage(isInviting() ? invitationRulesView : rewardRulesView),
  "open-previous-ranking": () => openSubpage(isInviting() ? previousRankingView : previousRewardsView),
  "invite-benefit": ({ benefitId = "" }) => openSubpage(benefitView(benefitId)),
  "invite-ranking": () => openSubpage(rankingView),
  "invite-growth": () => openSubpage(milestonesView),
  "invite-guide": () => openSubpage(guideView),
  "invite-cases": () => openSubpage(casesView),
  "invite-records"() {
    // Must come before the page opens, or the records would appear with the filter of an earlier
    // visit.
    resetFriendFilter();
    openSubpage(recordsView);
  },
  "invite-level-filter": ({ level }) => filterFriends("", level === "2" ? 2 : 1),
  "clear-invite-search": () => filterFriends(""),
};

const byTab: Partial<Record<string, () => void>> = {
  "reward:money": () => chooseRewardTab("money"),
  "reward:game": () => chooseRewardTab("game"),
  "invite:promotion": () => openSubpage(rankingView),
  "invite:growth": () => openSubpage(milestonesView),
};

export function startWays() {
  const page = byId("featurePage");
  onInside(page, "click", "[data-feature-action]", ({ dataset }) =>
    byAction[dataset.featureAction ?? ""]?.(dataset),
  );
  onInside(page, "click", "[data-feature-tab]", ({ dataset }) => byTab[dataset.featureTab ?? ""]?.());
  onInside(page, "submit", "[data-invite-record-search]", (_form, event) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const field = byId<HTMLInputElement>("inviteRecordSearch");
    // An empty field gives "", the same as the action that clears the search.
    filterFriends(field.value.trim());
    field.focus();
  });
}
