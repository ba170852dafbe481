/*
 * Holds a table of sample tasks, keyed by category, as plain data: nothing here touches the
 * database. The entries go through one small builder, which turns a price in yuan into whole cents
 * and fills in empty extras where none are given. The extras borrow the parameter type of
 * displayTask, so an option that is renamed there shows up here as a type error. The imports are
 * types only and leave nothing at run time. As the table is a Record over TaskCategory, a category
 * added to the contract does not compile until it has a list here.
 */
import type { TaskCategory } from "../../../contract/common";
import type { displayTask } from "../task";
import type { PublisherName } from "./people";

/**
 * Index 1 is the second parameter of displayTask, the one after the transaction. Partial makes
 * publisherId optional, because an entry names its publisher instead of giving an id. Each entry
 * below sets totalSlots, and done stays below it; the closest is 9 of 10.
 */
type Extra = Partial<Parameters<typeof displayTask>[1]> & {
  /** How many members have done it. */
  done?: number;
};

/**
 * A row as the builder returns it. Its time is an age and not a date, so the table does not grow
 * stale.
 */
export interface SampleTask {
  title: string;
  /**
   * A project may recur in several categories and need not keep one publisher: 渡口招聘 stands once
   * under 南窗科技 and once under 青禾工作室.
   */
  project: string;
  /**
   * The type admits known names only, so a misspelt one fails to compile. displayTask wants a
   * publisherId, so the name has to be resolved to a user first.
   */
  publisher: PublisherName;
  /**
   * In cents, though the entries are written in yuan: 0.5 there is 50 here, and 12 is 1200.
   */
  rewardCents: number;
  /** Hours since it went on display */
  age: number;
  /**
   * Nothing checks this text against extra. Where it names a limit the two are kept in step by
   * hand, as 最多参与七天 is with repeatMax 7.
   */
  about: string;
  /**
   * Required here though optional in the builder, so a reader can take it apart without testing
   * for undefined.
   */
  extra: Extra;
}

/**
 * The arguments go by position, and yuan and age are both numbers side by side, so swapping them
 * still compiles. Rounding is needed because binary fractions miss whole cents: 2.2 * 100 gives
 * 220.00000000000003, which is stored as 220. The age may be a fraction too: 0.2 hours is 12
 * minutes.
 */
const task = (
  title: string,
  project: string,
  publisher: PublisherName,
  yuan: number,
  age: number,
  about: string,
  extra: Extra = {},
): SampleTask => ({ title, project, publisher, rewardCents: Math.round(yuan * 100), age, about, extra });

/**
 * In minutes, as are the limits it is multiplied into: 2 * day is 2880.
 */
const day = 24 * 60;
/**
 * Spread into an entry's extras, where the later key wins. 拍照识字新体验 puts its own limit of 5 after
 * the spread and so gets 5; written before it, the 30 from here would replace it.
 */
const quick = { quickReview: true, quickLimitMinutes: 30 };

/** All names are invented. */
export const sampleTasks: Record<TaskCategory, SampleTask[]> = {
  下载体验: [
    task("下载注册新用户", "云雀网盘", "青禾工作室", 1.8, 300, "新版网盘公测，邀请新用户体验注册和首页。", {
      totalSlots: 100,
      done: 4,
      ...quick,
    }),
    task(
      "体验上传功能",
      "云雀网盘",
      "青禾工作室",
      1.2,
      20,
      "上传一个文件并分享链接。已体验过云雀网盘的会员不会看到本任务。",
      {
        totalSlots: 50,
        done: 0,
        hideSameProject: true,
      },
    ),
    task("连续记账打卡", "麦垛记账", "南窗科技", 1, 170, "每天记一笔账，连续三天，帮助我们检查提醒功能。", {
      totalSlots: 90,
      done: 3,
      repeatMode: "daily",
      repeatMax: 3,
    }),
    task("拍照识字新体验", "灯下识字", "南窗科技", 4.5, 150, "拍下一页书，看看识别出的文字是否准确。", {
      totalSlots: 160,
      done: 4,
      ...quick,
      quickLimitMinutes: 5,
    }),
    task("听书满十分钟", "檐下听书", "一杯热茶", 1.5, 44, "任选一本书听满十分钟，体验倍速和定时功能。", {
      done: 2,
      totalSlots: 60,
    }),
    task("安卓版安装体验", "竹溪天气", "阿梁同学", 0.8, 9, "检查不同安卓手机上的小组件显示是否正常。", {
      device: "android",
      done: 2,
      totalSlots: 40,
    }),
    task(
      "苹果版新功能",
      "雾岛相册",
      "南窗科技",
      2.6,
      70,
      "体验相册自动整理，需要系统相册里有50张以上照片。",
      {
        device: "ios",
        done: 2,
        totalSlots: 30,
      },
    ),
  ],
  认证绑卡: [
    task("实名领出行券", "桥边出行", "风筝小站", 5.2, 60, "完成实名认证后，账户会收到一张公交出行券。", {
      done: 3,
      totalSlots: 50,
    }),
    task("认证房东身份", "栖木租房", "周末拾荒者", 6, 33, "有房源出租的会员可参与，认证后无需发布房源。", {
      done: 1,
      totalSlots: 15,
    }),
  ],
  电商相关: [
    task("浏览商品领任务", "小满百货", "一杯热茶", 2.2, 120, "按口令找到商品，浏览并收藏即可，无需购买。", {
      done: 4,
      totalSlots: 112,
    }),
    task(
      "收藏三件好物",
      "半坡菜园",
      "橘子汽水",
      0.9,
      27,
      "在蔬果专区收藏三件商品，帮助我们了解大家的喜好。",
      { done: 2, totalSlots: 80 },
    ),
    task("领取新人券", "团圆拼购", "风筝小站", 1.6, 52, "领取新人券并查看使用说明，无需下单。", {
      done: 3,
      totalSlots: 100,
    }),
    task("逛逛手工瓷碗", "青瓷小铺", "阿梁同学", 0.6, 6, "看看商品介绍是否清楚，并收藏喜欢的一款。", {
      done: 1,
      totalSlots: 30,
    }),
    task("看看今日新品", "小满百货", "一杯热茶", 1, 14, "每天上新，看看介绍是否清楚，每天可参与一次。", {
      done: 2,
      totalSlots: 70,
      repeatMode: "daily",
      repeatMax: 7,
    }),
  ],
  游戏试玩: [
    task("游戏试玩十分钟", "星屿物语", "青禾工作室", 8, 200, "海岛经营新游首测，玩到第10关约需十分钟。", {
      totalSlots: 80,
      done: 4,
      ...quick,
    }),
    task("新手村通关", "灯塔渔村", "南窗科技", 5.5, 80, "完成新手村全部引导，约需二十分钟。", {
      done: 3,
      totalSlots: 40,
    }),
    task("挑战拼图第十关", "纸船拼图", "橘子汽水", 3.2, 40, "轻松的拼图小游戏，适合碎片时间。", {
      done: 9,
      totalSlots: 10,
    }),
    task("建造第一座桥", "云上小镇", "风筝小站", 6.8, 18, "仅支持安卓手机，安装包约300MB。", {
      device: "android",
      done: 2,
      totalSlots: 25,
    }),
    task("每日签到领奖励", "星屿物语", "青禾工作室", 1.2, 110, "每天登录签到并截图，最多参与七天。", {
      totalSlots: 140,
      done: 4,
      repeatMode: "daily",
      repeatMax: 7,
    }),
  ],
  简单帮忙: [
    task("给花园起个名字", "青木社区", "一杯热茶", 0.8, 76, "为社区花园想一个名字，并写一句理由。", {
      totalSlots: 90,
      done: 4,
      ...quick,
    }),
    task("填写求职问卷", "渡口招聘", "南窗科技", 1.5, 30, "共12题，约需三分钟。", {
      done: 3,
      totalSlots: 60,
    }),
    task("给菜谱提意见", "灶边菜谱", "橘子汽水", 2, 12, "试读三份家常菜谱，告诉我们哪一步看不明白。", {
      done: 2,
      totalSlots: 30,
    }),
    task("标注模糊图片", "团圆拼购", "风筝小站", 3.5, 90, "标出看不清楚的商品图，每人最多参与三次。", {
      totalSlots: 120,
      done: 4,
      repeatMode: "unlimited",
      repeatMax: 3,
    }),
    task("试读社区公告", "青木社区", "一杯热茶", 0.5, 3, "读一则公告，告诉我们哪一句看不明白。", {
      done: 1,
      totalSlots: 50,
    }),
  ],
  网页注册: [
    task("开通生活卡", "穗安生活卡", "青禾工作室", 8.8, 96, "开通电子生活卡，支持买菜和缴费，无年费。", {
      done: 2,
      totalSlots: 20,
      submitLimitMinutes: 2 * day,
      reviewLimitMinutes: 3 * day,
    }),
    task("网页注册体验", "石榴词典", "阿梁同学", 1.2, 65, "注册后查三个单词，体验例句朗读。", {
      totalSlots: 50,
      done: 3,
    }),
    task("企业版试用注册", "檀木考勤", "南窗科技", 4, 48, "需要填写公司名称，试用期满自动停止，不会扣费。", {
      done: 2,
      totalSlots: 20,
    }),
    task("预约免费课程", "梧桐课堂", "周末拾荒者", 2.8, 22, "任选一节公开课预约，无需到课。", {
      done: 2,
      totalSlots: 40,
    }),
    task("注册并完善简历", "渡口招聘", "青禾工作室", 3, 130, "填写教育和工作经历，完整度达到60%即可。", {
      done: 2,
      totalSlots: 45,
      submitLimitMinutes: 2 * day,
      reviewLimitMinutes: 3 * day,
    }),
    task("领取电子会员", "石榴词典", "阿梁同学", 1, 5, "注册后在活动页领取一个月会员。", {
      done: 1,
      totalSlots: 60,
    }),
  ],
  后续回收: [
    task(
      "旧手机上门回收",
      "拾光二手",
      "青禾工作室",
      12,
      140,
      "能开机的旧手机均可预约，工作人员上门检测付款。",
      {
        totalSlots: 40,
        done: 2,
        submitLimitMinutes: 7 * day,
        reviewLimitMinutes: 3 * day,
      },
    ),
    task("旧衣预约回收", "暖橱回收", "周末拾荒者", 6.5, 56, "满5公斤即可上门，冬衣、床品都可以。", {
      done: 2,
      totalSlots: 30,
      submitLimitMinutes: 5 * day,
    }),
    task("纸箱上门回收", "拾光二手", "青禾工作室", 4.2, 25, "快递纸箱满10个可预约。", {
      done: 1,
      totalSlots: 25,
      submitLimitMinutes: 3 * day,
    }),
    task("旧书寄卖体验", "半亩书屋", "橘子汽水", 7.5, 100, "寄出三本以上旧书，运费由书屋承担。", {
      done: 2,
      totalSlots: 20,
      submitLimitMinutes: 7 * day,
    }),
  ],
  其他: [
    task("找找页面错别字", "半日外卖", "风筝小站", 0.5, 36, "浏览菜单页，找到一处错别字或错图即可。", {
      totalSlots: 210,
      done: 4,
    }),
    task("录一段家乡话", "乡音计划", "一杯热茶", 5, 72, "用家乡话朗读一段文字，约一分钟，仅用于方言保护。", {
      done: 2,
      totalSlots: 40,
      reviewLimitMinutes: day,
    }),
    task("拍一棵街边大树", "行道树地图", "橘子汽水", 1.8, 16, "拍下家附近的一棵大树，并写下所在街道。", {
      done: 2,
      totalSlots: 50,
    }),
    task("录制试用反馈", "雾岛相册", "南窗科技", 9.9, 1, "录制三分钟以内的试用感受，真实即可。", {
      done: 0,
      totalSlots: 10,
    }),
    task("核对门店信息", "半日外卖", "风筝小站", 2.2, 0.2, "到店核对营业时间和电话，每家门店一份。", {
      done: 0,
      totalSlots: 35,
    }),
  ],
};
