import type { Page, Route } from "@playwright/test";

/** What the app asks for and only our own server has */
const ownEndpoints = [
  "GET /applications/(?!mine)[^/]+",
  "GET /commerce/records",
  "GET /invites/friends",
  "GET /publisher/applications(/[^/]+)?",
  "GET /publisher/figures",
  "GET /publisher/tasks/[^/]+/application-exports/preview",
  "GET /writes/[^/]+",
  "POST /auth/password/prove",
].map((endpoint) => new RegExp(`^${endpoint}$`));

const ownMembers = new Set(
  `applicationCounts taskCounts usedRewardCents usedServiceFeeCents signUpsLastDay lastSignUpAt enabledPlans hiddenUntil
  viewerDone sameProject outsideHours openTaskCount
  sums totalCents todayCents taskCents benefitCents inviteCents wallet_type bounty_withdraw_fee_bps
  bounty_withdraw_minimum_fee_cents feeCents isPayeeReplaced isUserDisabled isPublisherDisabled
  inviteUrl leaderSubsidyRates withdrawalCents newcomerCents gap needsRealName inviterShare returnedToReview
  realNameReason expiryPausedAt passwordProof heldCents lostCents paysWhenAccepted payoutBindings providerMessage
  idNumberMasked holder reporter accused ratingComment`.split(/\s+/),
);

const heardQueries = ["limit", "offset", "type", "direction"];

/** Their replies name what was made, or where to pay for it; any other write only answers that it is done. */
const tellingWrites =
  /^\/(auth|files|payments|game-trials|tasks$|product-orders$|wallet\/topups$|profile\/real-name$|conversations|support\/tickets|.*\/(token|application-exports)$)/;

/** Opens the app anew before a server that has the described endpoints and members, and nothing beside them. */
export async function openBasicServer(page: Page) {
  // By the time the server answers, the page may be another or closed.
  await page.route("**/api/v1/**", (route) => answer(route).catch(() => {}));
  await page.reload();
}

async function answer(route: Route) {
  const request = route.request();
  const url = new URL(request.url());
  const path = url.pathname.replace("/api/v1", "");
  const isRead = request.method() === "GET";
  if (ownEndpoints.some((endpoint) => endpoint.test(`${request.method()} ${path}`)))
    return route.fulfill({ status: 404, json: { error: { code: "NOT_FOUND", message: "没有这个接口" } } });
  const isPaged = path.startsWith("/admin/") || path === "/notifications";
  if (isRead && !isPaged)
    for (const name of [...url.searchParams.keys()])
      if (!heardQueries.includes(name)) url.searchParams.delete(name);
  const response = await route.fetch({ url: url.href });
  if (!response.ok() || !response.headers()["content-type"]?.includes("json"))
    return route.fulfill({ response });
  if (!isRead && !tellingWrites.test(path)) return route.fulfill({ response, json: {} });
  const isLeftOut = (name: string) => ownMembers.has(name) || (name === "nextBefore" && !isPaged);
  const json = JSON.parse(await response.text(), (name, value) => (isLeftOut(name) ? undefined : value));
  return route.fulfill({ response, json });
}
