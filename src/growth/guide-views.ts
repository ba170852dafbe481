/*
 * Draws two reading pages, one of advice and one of worked examples, as views for the shell to
 * open. Neither has a `read`: the words are constants kept here, apart from one phrase that is
 * asked for at drawing time. Both pages run from a hero through cards to a share button, and both
 * use the same two builders, so a change to either builder shows on both pages.
 */
import { RED_PACKET_HOURS } from "../../rules/growth";
import { wechatProof } from "../client/invitation";
import { html, type Markup } from "../common/markup";
import type { View } from "../shell/views";
import { actionButton, glyph, numberedList } from "./parts";

/** Advice on inviting: the same for everybody. */
export const guideView: View = { kind: "guide", title: "推广攻略", draw: guide };
/**
 * `guide` and `cases` can be named above their bodies because function declarations are hoisted;
 * as `const` arrows they would fail while the module loads.
 */
export const casesView: View = { kind: "cases", title: "推广案例", draw: cases };

const hero = (kicker: string, heading: string, lead: string, chips: string[]) =>
  html`<section class="card growth-hero"><small>${kicker}</small><h2>${heading}</h2><p>${lead}</p><p class="tags">${chips.map((chip) => html`<i class="pill">${chip}</i>`)}</p></section>`;

const card = (character: string, kicker: string, heading: string, content: Markup) =>
  html`<section class="card stack"><header class="summary middle">${glyph(character)}<div><small>${kicker}</small><h3>${heading}</h3></div></header>${content}</section>`;

const channels = [
  ["熟人社交", "先问问对方是否需要，再发海报。"],
  ["内容社区", "写下自己做任务的过程和心得。"],
  ["社群论坛", "先看群规版规，允许推广再发。"],
  ["自有渠道", "把海报放在自己的主页或店铺里。"],
];

/**
 * A function, so that `wechatProof()` is asked again at each drawing; a constant would keep the
 * wording of the moment the module loaded.
 */
const steps = () => [
  ["01", "发出邀请", "保存海报或复制链接，好友打开后邀请码已自动填好。"],
  ["02", "陪好友上手", `提醒好友用自己的手机注册，在有效期内完成新人福利，并${wechatProof()}。`],
  ["03", "查看进度", "在邀请记录里看到每位好友还差哪一步达标。"],
];

const ways = [
  ["接", "带人接单", "推荐自己做过、步骤简单的任务，帮好友完成第一单。"],
  ["赏", "介绍悬赏主", "身边有人需要试用、调研或反馈时，介绍他来发布悬赏。"],
  ["创", "创作教程", "用图文或短视频演示从报名到提现的完整过程。"],
];

const tips = [
  "只讲自己的真实经历，不承诺、不夸大收益。",
  "遵守各渠道的规则，不刷屏，不打扰陌生人。",
  "不要替好友注册，也不要在好友的手机上登录自己的账号，否则会被判定为设备重复。",
  `红包${RED_PACKET_HOURS}小时内有效，裂变奖励当月有效，记得按时领取。`,
];

function guide() {
  // Entries are read by position as character, title, line, the shape that `steps()` and `ways`
  // share. `channels` has no character in front, which is why it gets its own markup below.
  const rows = (all: string[][]) =>
    html`<div>${all.map(([character = "", title, line]) => html`<p class="row"><i class="glyph plain">${character}</i><span><b>${title}</b><small>${line}</small></span></p>`)}</div>`;
  return html`${hero("推广攻略", "把真实体验讲给需要的人", "选对渠道，陪好友走完第一步，比发出很多链接更有用。", ["推广平台", "邀请步骤", "推广玩法", "实用技巧"])}
${card("1", "推广平台", "从你最熟悉的地方开始", html`<div class="pair">${channels.map(([name, advice]) => html`<p class="boxed"><b>${name}</b><br><small>${advice}</small></p>`)}</div>`)}
${card("2", "邀请步骤", "三步完成一次邀请", rows(steps()))}
${card("3", "推广玩法", "选一种适合自己的方式", rows(ways))}
${card("4", "实用技巧", "让邀请长久有效", html`<ul class="points">${tips.map((tip) => html`<li>${tip}</li>`)}</ul>`)}
${actionButton("share", "立即开始推广")}`;
}

/**
 * The order here is the order on the page. The kickers carry their own numbers and the hero in
 * `cases` speaks of three kinds of people, so adding or moving an entry means changing those words
 * too.
 */
const examples = [
  {
    character: "接",
    kicker: "案例一 · 接单人",
    heading: "带朋友完成第一单",
    audience: "已经做过任务，身边有朋友想利用空闲时间的人",
    steps: [
      "挑两三个自己做过的简单任务。",
      "把海报发给感兴趣的朋友，如实说明耗时和赏金。",
      "朋友提交前，提醒他对照示例检查截图。",
      "告诉他如何完成实名和第一次提现。",
    ],
    key: "陪朋友走到第一次提现，而不是只发一个链接。",
  },
  {
    character: "赏",
    kicker: "案例二 · 悬赏主",
    heading: "把发布经验介绍给同行",
    audience: "发布过悬赏，认识店主、运营或开发者的人",
    steps: [
      "整理一次自己的悬赏：花了多少，收到什么结果。",
      "向有同样需求的同行说明费用和审核方式。",
      "发出邀请链接，建议先用少量名额试一次。",
      "分享怎样写清步骤、按时审核。",
    ],
    key: "先讲清成本和规则，让对方自己判断是否合适。",
  },
  {
    character: "创",
    kicker: "案例三 · 内容推广者",
    heading: "用一篇教程回答常见问题",
    audience: "有自己的账号或社群，习惯写图文、拍视频的人",
    steps: [
      "亲自做几个任务，记录每一步。",
      "写成教程，遮住截图里的个人信息。",
      "在渠道允许的位置放上海报，并注明这是推广。",
      "回答读者的问题，规则变化时更新内容。",
    ],
    key: "内容本身有用，读者才会留下来。",
  },
];

function cases() {
  // The parameter type is taken from `examples` itself, so a field added there is known here
  // without a second declaration.
  const example = ({ character, kicker, heading, audience, steps, key }: (typeof examples)[number]) =>
    card(
      character,
      kicker,
      heading,
      html`<p class="boxed fine"><b>适合人群</b><br>${audience}</p>${numberedList(steps)}<p class="fine"><b>关键：</b>${key}</p>`,
    );
  return html`${hero("推广案例", "看看三类人怎样邀请", "找到和自己最接近的一种，照着步骤试一试。", ["接单人", "悬赏主", "内容推广者"])}
<p class="note">以下案例仅供参考，不构成任何收益承诺。</p>
${examples.map(example)}
${actionButton("share", "使用我的邀请方式")}`;
}
