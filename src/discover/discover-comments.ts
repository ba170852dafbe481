import type { DiscoverComment } from "../../contract/discover";
import { ownUserId } from "../backend/account";
import { api } from "../backend/api";
import { html, type Markup } from "../common/markup";
import { dateTimeText } from "../common/time-text";
import { openMineSheet } from "../shell/mine-sheet";
import { shownPublicId } from "../tasks/publishers";

export async function openComments(postId: string) {
  const { items } = await api("GET /discover/posts/:id/comments", { id: postId });
  openMineSheet("动态评论", commentsSheet(postId, items));
}

function commentsSheet(postId: string, comments: DiscoverComment[]): Markup {
  return html`<section class="comments" tabindex="0" aria-label="评论列表">${
    comments.length > 0
      ? comments.map((comment) => commentRow(postId, comment))
      : html`<p class="empty">暂无评论，来发表第一条吧</p>`
  }</section>
<form id="kvlDiscoverCommentForm" data-post-id="${postId}">
  <h3>发表评论</h3>
  <label class="field">评论内容<textarea name="content" data-post-id="${postId}" required maxlength="1000" placeholder="请输入评论内容"></textarea></label>
  <button type="submit" class="btn primary wide">发布评论</button>
</form>`;
}

function commentRow(postId: string, { id, user, content, createdAt }: DiscoverComment) {
  return html`<article>
  <header><b>${user.displayName || user.publicId || "用户"}</b>${
    user.id === ownUserId() &&
    html`<button type="button" class="link" data-real-comment-delete="${id}" data-post-id="${postId}">删除</button>`
  }</header>
  <small>ID ${shownPublicId(user)} · ${dateTimeText(createdAt)}</small>
  <p class="copy">${content}</p>
</article>`;
}
