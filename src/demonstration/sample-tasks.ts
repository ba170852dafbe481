/*
 * Expands a compact table of offers into full tasks, once, when the module is loaded. Each offer
 * states only what sets it apart, and the mapping below supplies the rest: publisher, id, limits,
 * times and steps. The steps come from the templates of the task's category, and pictureOf swaps
 * their picture names for inlined pictures. All times are counted from one starting moment, so
 * they do not move while the page stays open. Other sample modules find their rows by a task's
 * position here.
 */
import type { Id, TaskCategory } from "../../contract/common";
import type { ServerTask, StepDetail } from "../../contract/tasks";
import { stepsOf } from "../../server/starting-data/sample/steps";
import qrPicture from "./qr.svg?inline";

/** The tasks that the demonstration begins with. All names are invented. */

export const publishers = [
  {
    id: "315590" as Id<"user">,
    name: "榕帆用户_6643",
    planId: "yearly",
    avatarUrl: "./avatars/1.svg",
    following: 24,
    fans: 40_000,
  },
  {
    id: "315179" as Id<"user">,
    name: "榕帆用户_6232",
    planId: "monthly",
    avatarUrl: "./avatars/4.svg",
    following: 31,
    fans: 29_000,
  },
] as const;

/**
 * Fields left out get their defaults in the mapping of demonstrationTasks, not here.
 */
interface Offer {
  /**
   * The index in publishers, so the order of that list matters.
   */
  publisher: 0 | 1;
  /**
   * The reward for one slot. It is stored in millionths as text, 1.8 as "1800000", and rounded
   * because the product of a decimal fraction need not be a whole number.
   */
  yuan: number;
  /**
   * Together with left it makes the total: 2365 done and 85 left are 2450 slots.
   */
  done: number;
  left: number;
  /** Since when it counts as new */
  minutesOld: number;
  /**
   * Sets the end of the pinning to a day after the start; featured does the same for the
   * recommendation. Without them the end is null.
   */
  pinned?: boolean;
  featured?: boolean;
  /**
   * 60 when left out
   */
  submitMinutes?: number;
  /** The limit of a quick review */
  quick?: ServerTask["quickReviewLimitMinutes"];
  /**
   * Counts only without quick, which takes its place: 12 hours become 720 minutes, and with
   * neither field the limit is 24 hours, 1440 minutes.
   */
  reviewHours?: number;
  /**
   * Once, with a maximum of 1, when left out. The unlimited mode is written with a maximum of 0.
   */
  repeat?: [mode: ServerTask["repeatMode"], max: number];
  hidesSame?: boolean;
  device?: ServerTask["device"];
}

/**
 * The order is relied on elsewhere: the ids are derived from it, sampleApplications picks tasks by
 * index, and the tables of averages and figures are read by the same index. A new offer belongs at
 * the end, with a row at the end of those tables; one in the middle would shift them all.
 */
const offers: [title: string, category: TaskCategory, project: string, offer: Offer][] = [
  [
    "下载注册新用户",
    "下载体验",
    "云雀网盘",
    {
      publisher: 0,
      yuan: 1.8,
      done: 2365,
      left: 85,
      minutesOld: 18,
      pinned: true,
      featured: true,
      quick: 60,
      repeat: ["daily", 3],
      hidesSame: true,
    },
  ],
  [
    "绑卡体验秒审核",
    "认证绑卡",
    "禾付钱包",
    {
      publisher: 0,
      yuan: 4.5,
      done: 4120,
      left: 156,
      minutesOld: 5,
      featured: true,
      quick: 60,
      hidesSame: true,
    },
  ],
  [
    "游戏试玩十分钟",
    "游戏试玩",
    "星屿物语",
    {
      publisher: 0,
      yuan: 8,
      done: 3156,
      left: 68,
      minutesOld: 32,
      pinned: true,
      featured: true,
      quick: 60,
      repeat: ["daily", 3],
      hidesSame: true,
      device: "android",
    },
  ],
  [
    "浏览商品领任务",
    "电商相关",
    "小满百货",
    {
      publisher: 1,
      yuan: 2.2,
      done: 2980,
      left: 102,
      minutesOld: 10,
      pinned: true,
      submitMinutes: 120,
      reviewHours: 12,
      hidesSame: true,
    },
  ],
  [
    "网页注册体验",
    "网页注册",
    "云雀网盘",
    {
      publisher: 1,
      yuan: 1.2,
      done: 1865,
      left: 42,
      minutesOld: 2,
      featured: true,
      quick: 60,
      repeat: ["daily", 2],
    },
  ],
  [
    "简单投票助力",
    "简单帮忙",
    "青木社区",
    {
      publisher: 1,
      yuan: 0.8,
      done: 2560,
      left: 86,
      minutesOld: 14,
      featured: true,
      quick: 60,
      repeat: ["daily", 3],
    },
  ],
  [
    "回单账号任务",
    "后续回收",
    "拾光二手",
    {
      publisher: 0,
      yuan: 12,
      done: 1432,
      left: 28,
      minutesOld: 46,
      pinned: true,
      featured: true,
      submitMinutes: 120,
      reviewHours: 24,
      hidesSame: true,
    },
  ],
  [
    "其他体验任务",
    "其他",
    "半日外卖",
    { publisher: 1, yuan: 0.5, done: 978, left: 210, minutesOld: 8, reviewHours: 12, repeat: ["daily", 3] },
  ],
  [
    "邀请好友助力",
    "简单帮忙",
    "团圆拼购",
    {
      publisher: 0,
      yuan: 3.5,
      done: 3256,
      left: 112,
      minutesOld: 20,
      quick: 60,
      repeat: ["unlimited", 0],
      hidesSame: true,
    },
  ],
  [
    "关注社区动态",
    "简单帮忙",
    "青木社区",
    {
      publisher: 1,
      yuan: 0.6,
      done: 2150,
      left: 125,
      minutesOld: 1,
      pinned: true,
      featured: true,
      submitMinutes: 30,
      quick: 30,
      repeat: ["daily", 1],
      hidesSame: true,
    },
  ],
  [
    "小程序体验",
    "下载体验",
    "麦垛记账",
    {
      publisher: 1,
      yuan: 1.5,
      done: 3420,
      left: 78,
      minutesOld: 7,
      featured: true,
      quick: 60,
      repeat: ["daily", 3],
      device: "ios",
    },
  ],
  [
    "分享助力领红包",
    "简单帮忙",
    "团圆拼购",
    {
      publisher: 0,
      yuan: 2.8,
      done: 2876,
      left: 64,
      minutesOld: 25,
      pinned: true,
      submitMinutes: 120,
      reviewHours: 24,
    },
  ],
];

/**
 * Vite replaces this call at build time, so the pattern has to be a literal. With eager loading
 * and the inline query, each value is the picture itself as a data URL, ready without a request.
 * The keys are the relative paths as written in the pattern.
 */
const pictures = import.meta.glob<string>("../../server/starting-data/pictures/{guide,proof}-*.png", {
  eager: true,
  query: "?inline",
  import: "default",
});

/**
 * Ids are spaced evenly from here: the fourth task, at position 3, gets 8360224 + 3 × 1379 =
 * 8364361. Changing either number changes every id, and with it whatever was stored under the old
 * ones.
 */
const FIRST_NUMBER = 8_360_224;
const NUMBER_STEP = 1379;

/**
 * Read once on loading, so that all tasks share one base and keep their order in time.
 */
const startedAt = Date.now();
/**
 * Negative minutes give a time before the start: an offer 18 minutes old is published at -18.
 */
const minutesAfterStart = (minutes: number) => new Date(startedAt + minutes * 60_000).toISOString();
/**
 * In minutes, the unit that minutesAfterStart takes
 */
const DAY = 24 * 60;

export const demonstrationTasks: ServerTask[] = offers.map(([title, category, project, offer], position) => {
  const publisher = publishers[offer.publisher];
  const [repeatMode, repeatMax] = offer.repeat ?? ["once", 1];
  const publishedAt = minutesAfterStart(-offer.minutesOld);
  // Made once and used twice, so that the plain steps match the detailed ones in number and order.
  const stepDetails = stepsFor(category, project);
  return {
    id: String(FIRST_NUMBER + position * NUMBER_STEP) as Id<"task">,
    version: 1,
    status: "active",
    publisherId: publisher.id,
    publisherPublicId: publisher.id,
    publisherDisplayName: publisher.name,
    publisherAvatarUrl: publisher.avatarUrl,
    publisherBenefitPlanId: publisher.planId,
    title,
    category,
    bountyName: project,
    description: "",
    steps: stepDetails.map(({ instruction }) => instruction),
    proofRequirements: [],
    stepDetails,
    unitRewardMicros: String(Math.round(offer.yuan * 1_000_000)),
    totalSlots: offer.done + offer.left,
    availableSlots: offer.left,
    completedCount: offer.done,
    submitLimitMinutes: offer.submitMinutes ?? 60,
    reviewLimitMinutes: offer.quick ?? (offer.reviewHours ?? 24) * 60,
    quickReviewLimitMinutes: offer.quick ?? 60,
    reviewMode: offer.quick ? "quick" : "standard",
    expeditedReview: offer.quick !== undefined,
    repeatMode,
    repeatMax,
    hideSameBountyAfterCompletion: offer.hidesSame ?? false,
    device: offer.device ?? "all",
    regionMode: "all",
    regions: "",
    createdAt: publishedAt,
    approvedAt: publishedAt,
    refreshedAt: null,
    toppedUntil: offer.pinned ? minutesAfterStart(DAY) : null,
    recommendationUntil: offer.featured ? minutesAfterStart(DAY) : null,
  };
});

/**
 * Copies each step with its picture filled in and leaves the template's own object unchanged.
 */
function stepsFor(category: TaskCategory, project: string): StepDetail[] {
  return stepsOf[category](project, "https://example.com/").map((step) => ({
    ...step,
    asset: pictureOf(step),
  }));
}

/**
 * A QR step gets the one QR picture, whatever its asset says. Otherwise the asset is taken as a
 * file name without its ending and looked up under the same path that the glob uses as key; the
 * two must be changed together. A name that is not found is passed on as it is.
 */
function pictureOf({ type, asset }: StepDetail): string {
  return type === "qr" ? qrPicture : (pictures[`../../server/starting-data/pictures/${asset}.png`] ?? asset);
}
