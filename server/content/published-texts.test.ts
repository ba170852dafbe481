/*
 * Asks the content list and the home screen over HTTP, after writing rows straight into the
 * database of one shared test server. What a test stores stays for those after it, so versions are
 * numbered upwards and the expectations build on each other. The first test covers order, audience
 * and paging of texts, the other two what the home screen makes of newer configuration versions.
 */
import { expect, test } from "vitest";
import type { ContentItem } from "../../contract/content";
import { contentItems, versions } from "../database/schema";
import { openTestServer } from "../testing/server";

const server = await openTestServer();

test("texts come in their order page by page, those for the asked audience alone first, or by slug", async () => {
  const slugs = Array.from({ length: 24 }, (_, number) => `notice-${number}`);
  // Six notices share each `sortOrder`, and within such a group the dates fall from the 10th to
  // the 5th, so the newest first is also the order of the numbers. Number 23 has the last place by
  // `sortOrder` and must still come first for publishers.
  await server.db.insert(contentItems).values(
    slugs.map((slug, number) => ({
      type: "violation_notice" as const,
      slug,
      title: slug,
      content: "正文",
      published: true,
      audience:
        number === 0 ? ("member" as const) : number === 23 ? ("publisher" as const) : ("all" as const),
      sortOrder: Math.floor(number / 6),
      publishedAt: new Date(2026, 0, 10 - (number % 6)),
    })),
  );
  const read = async (query: string) => {
    const { items, nextBefore } = (await server.ask("GET", `/content?type=violation_notice&${query}`)).json();
    // Notices that the server held before are left out of the comparison, though they take up room
    // on a page.
    return {
      slugs: items.map(({ slug }: ContentItem) => slug).filter((slug: string) => slugs.includes(slug)),
      nextBefore,
    };
  };
  const first = await read("audience=publisher");
  // A publisher may see 23 of the 24, more than one page of 20 holds, so the cursor has to carry
  // on without a gap or a repeat.
  const last = await read(`audience=publisher&before=${first.nextBefore}`);
  expect([...first.slugs, ...last.slugs]).toEqual(["notice-23", ...slugs.slice(1, 23)]);
  expect(await read("slug=notice-23")).toEqual({ slugs: ["notice-23"], nextBefore: null });
});

test("the console's banner stands before the announcements, until it is emptied", async () => {
  const titles = async (version: number, announcementBanner: string) => {
    // In force since 1970, so the new version counts at once.
    const values = { type: "system_config", version, effectiveAt: new Date(0), data: { announcementBanner } };
    await server.db.insert(versions).values(values);
    const { items } = (await server.ask("GET", "/ui/home-config")).json().config.announcementEntry;
    return items.map(({ title }: { title: string }) => title);
  };
  // An empty banner first, to learn which titles the announcements give by themselves.
  const published = await titles(2, "");
  expect(await titles(3, "今晚维护\n23点起暂停提现")).toEqual(["今晚维护", ...published]);
});

test("the home screen draws nobody to rewards that the operator has ended", async () => {
  const end = async (type: string, data: object) => {
    await server.db.insert(versions).values({ type, version: 2, effectiveAt: new Date(0), data });
    const { config } = (await server.ask("GET", "/ui/home-config")).json();
    const ways = [...config.banners, ...config.benefitEntries].map(({ jumpKey }) => jumpKey);
    return [ways.join(), config.inviteRewardsEnabled, config.dailyMissionsEnabled];
  };
  const missions = [{ type: "newcomer" }];
  // The keys of the banners come first, then those of the entries. `invite` and
  // `promotion-ranking` are gone from both.
  expect(await end("invite_program", { enabled: false })).toEqual([
    "newbie,reward,newbie,reward,daily",
    false,
    true,
  ]);
  expect(await end("benefit_missions", missions)).toEqual(["newbie,reward,newbie,reward", false, false]);
  // Neither board saves `reward`: the first has no tiers, and the second is a promotion board.
  const boards = [
    { activityType: "task", tiers: [] },
    { activityType: "promotion", tiers: [{ rewardCents: 100_00 }] }, // has a page of its own
  ];
  expect(await end("reward_boards", boards)).toEqual(["newbie,newbie", false, false]);
});
