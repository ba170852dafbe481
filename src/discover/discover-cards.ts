/*
 * Turns feed posts into cards. postCard asks cardOf for the kind and calls the function of that
 * name in cards, which builds the markup. The functions attach no handlers: the buttons carry data
 * attributes that the discover screen, the store screen and the social actions listen for, so
 * renaming one here breaks its button there. taskLink is shared with the article page.
 */
import type { DiscoverPost } from "../../contract/discover";
import type { ServerTask } from "../../contract/tasks";
import { ownUserId } from "../client/account";
import { icon } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { dateTimeText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { rewardText } from "../tasks/applications";
import { avatarOf, publisherAvatar } from "../tasks/publishers";
import { taskById } from "../tasks/tasks";
import { cardOf, isGuide } from "./discover-feed";
import { isFollowed } from "./follows";

export function postCard(post: DiscoverPost): Markup {
  return html`<article class="card post" data-discover-id="${post.id}">${cards[cardOf(post)](post)}</article>`;
}

/**
 * The keys must match what cardOf can return. A new kind there needs an entry here.
 */
const cards = { publisher: publisherPost, article, guide, task: recommendation, notice };

/**
 * cardOf gives this kind only to posts with an author, so the check mainly settles the type. The
 * follow button is left out on the user's own posts. Content that ends in "…" is taken as
 * shortened and gets a button to the full article. The box below falls back from cover title to
 * post title to a fixed text, and its small line is cut to 48 characters.
 */
function publisherPost(post: DiscoverPost) {
  const { author, content, payload = {}, likedByMe } = post;
  if (!author) return null;
  return html`<header class="summary middle">
  <button type="button" class="avatar" data-open-publisher="${author.id}" aria-label="进入${author.displayName}店铺"><img src="${avatarOf(author)}" alt="" loading="lazy"><i class="verified">✓</i></button>
  <div><h3>${author.displayName}</h3><small>${dotted("已实名", dateTimeText(post.publishedAt))}</small></div>
  ${author.id !== ownUserId() && followButton(author.id)}
</header>
<p class="copy">${content}${content.endsWith("…") && html`<button type="button" class="link" data-discover-article="${post.id}">全文</button>`}</p>
<div class="boxed summary middle">${[
    html`<div><h3>${payload.coverTitle || post.title || "榕帆集动态"}</h3><small>${(payload.coverSub || content).slice(0, 48)}</small></div>`,
    html`<i class="emoji">${payload.coverIcon || iconOf(post)}</i>`,
  ]}</div>
<footer>
  <button type="button" class="${likedByMe && "liked"}" data-discover-like="${post.id}" aria-pressed="${String(likedByMe)}" aria-label="点赞 ${post.likeCount}">${icon("heart")}${post.likeCount}</button>
  <button type="button" data-discover-comment="${post.id}" aria-label="评论 ${post.commentCount}">${icon("chat")}${post.commentCount}</button>
  ${shareButton(post)}
</footer>`;
}

function followButton(authorId: string) {
  const followed = isFollowed(authorId);
  return html`<button type="button" class="btn small ${followed ? "followed" : "soft"}" data-discover-follow="${authorId}">${followed ? "已关注" : "＋关注"}</button>`;
}

/**
 * The whole head is a button here, while guide has a plain head. Both lead to the same article
 * page.
 */
function article(post: DiscoverPost) {
  return html`<button type="button" class="summary" data-discover-article="${post.id}">${articleHead(post)}</button>
<footer><button type="button" class="more" data-discover-article="${post.id}">阅读全文</button>${shareButton(post)}</footer>`;
}

function guide(post: DiscoverPost) {
  return html`<div class="summary">${articleHead(post)}</div>
<footer><button type="button" class="more" data-discover-article="${post.id}">查看完整攻略</button>${shareButton(post)}</footer>`;
}

function articleHead(post: DiscoverPost) {
  return html`<span><b>${titleOf(post)}</b><span class="copy short">${post.content}</span></span><i class="emoji">${iconOf(post)}</i>`;
}

function recommendation(post: DiscoverPost) {
  // cardOf has already found this task, or the post would have been drawn as a guide or notice.
  // The row names its target data-open-task, which is listened for inside the discover page only.
  const task = taskById(post.taskId ?? "");
  return html`${markedHead("荐", post)}${task && taskLink(task, html`data-open-task="${task.id}"`)}`;
}

function notice(post: DiscoverPost) {
  return html`${markedHead("📣", post)}
<footer><button type="button" class="more" data-discover-notice>查看公告</button>${shareButton(post)}</footer>`;
}

function markedHead(mark: string, post: DiscoverPost) {
  return html`<div class="summary"><i class="glyph">${mark}</i><div><h3>${titleOf(post)}</h3><p class="copy">${post.content}</p></div></div>`;
}

/** A task inside a text about it. */
export function taskLink(task: ServerTask, target: Markup) {
  // The caller passes the attribute that says what a press does: the feed uses data-open-task, and
  // the article page uses data-kvl-discover-task, which is listened for on the whole body.
  return html`<button type="button" class="row" ${target}>
  <i class="avatar"><img src="${publisherAvatar(task)}" alt="" loading="lazy"></i>
  <span><b>${task.title}</b><small>${dotted(task.category, `剩余${task.availableSlots}份`)}</small></span>
  <strong class="money">+<em>${rewardText(task)}</em>元</strong>
</button>`;
}

const titleOf = ({ title }: DiscoverPost) => title || "平台动态";
/**
 * An icon sent with the post wins. Without one, guides get the compass and the rest the sparkles.
 */
const iconOf = (post: DiscoverPost) => post.payload?.icon || (isGuide(post) ? "🧭" : "✨");

function shareButton({ id }: DiscoverPost) {
  return html`<button type="button" data-discover-share="${id}">${icon("share")}分享</button>`;
}
