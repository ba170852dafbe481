/*
 * Shows the comments of a post in a dialog with a form below them. Each opening makes a remote
 * list of its own, and showSheet notes the latest in shown, so that changeComments can alter it
 * after a write. Writing and deleting are done by the social actions, which find the form and the
 * delete buttons by their attributes and then call changeComments.
 */
import type { DiscoverComment } from "../../contract/discover";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { type Remote, refresh, remote } from "../client/remote";
import { html, type Markup } from "../common/markup";
import { secondText } from "../common/time-text";
import { openDialog } from "../shell/dialog";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { setOut } from "../shell/place";
import { shownPublicId } from "../tasks/publishers";

/** Those of the post whose sheet was opened last */
let shown: { postId: string; comments: Remote<DiscoverComment[]> } | undefined;

/**
 * The sheet opens at once and the list fills in when the reading is done, unlike
 * openCommentsForHost, which reads first.
 */
export function openComments(postId: string) {
  const comments = commentsOf(postId);
  showSheet(postId, comments);
  return refresh(comments);
}

/** A host may name a post that is gone, or none: then this fails, and nothing opens. */
export async function openCommentsForHost(postId: string) {
  // Taken before the wait, so that it can tell afterwards whether the user has gone elsewhere in
  // the meantime.
  const isStillWanted = setOut();
  const comments = commentsOf(postId);
  await comments.read();
  if (isStillWanted()) showSheet(postId, comments);
}

const commentsOf = (id: string) =>
  remote(async () => (await api("GET /discover/posts/:id/comments", { id })).items, []);

function showSheet(postId: string, comments: Remote<DiscoverComment[]>) {
  shown = { postId, comments };
  openDialog({ frame: "mineSheet", title: "动态评论", draw: () => commentsSheet(postId, comments) });
}

/** Shows at once what a write has done, unless the user has turned to another post. */
export function changeComments(postId: string, changed: (comments: DiscoverComment[]) => DiscoverComment[]) {
  if (shown?.postId !== postId) return;
  const { comments } = shown;
  // Before the first reading the value is just the empty default. A new comment set on it would
  // look like the whole list, so in that case the refresh alone brings it.
  if (comments.isRead) comments.set(changed(comments.value));
  void refresh(comments);
}

function commentList(postId: string, comments: DiscoverComment[]): Markup {
  if (comments.length === 0) return html`<p class="empty">暂无评论，来发表第一条吧</p>`;
  return html`${comments.map((comment) => commentRow(postId, comment))}`;
}

/**
 * The form stands outside whenRead, so it is there even while the list is not. The draft name
 * holds the post id, which keeps a text begun under one post apart from that of another.
 */
function commentsSheet(postId: string, comments: Remote<DiscoverComment[]>): Markup {
  const list = whenRead(comments, () => commentList(postId, comments.value));
  return html`<section class="comments" id="discoverComments" tabindex="0" aria-label="评论列表">${list}</section>
<form id="kvlDiscoverCommentForm" data-post-id="${postId}" data-draft="discover-comment ${postId}">
  <h3>发表评论</h3>
  <label class="field">评论内容<textarea name="content" data-post-id="${postId}" required maxlength="1000" placeholder="请输入评论内容"></textarea></label>
  <button type="submit" class="btn primary wide">发布评论</button>
</form>`;
}

/**
 * The delete button appears on the user's own comments only, and carries both ids: one for the
 * request, one to find the open sheet.
 */
function commentRow(postId: string, { id, user, content, createdAt }: DiscoverComment) {
  return html`<article>
  <header><b>${user.displayName || user.publicId || "用户"}</b>${
    user.id === ownUserId() &&
    html`<button type="button" class="link" data-real-comment-delete="${id}" data-post-id="${postId}">删除</button>`
  }</header>
  <small>${dotted(`ID ${shownPublicId(user)}`, secondText(createdAt))}</small>
  <p class="copy">${content}</p>
</article>`;
}
