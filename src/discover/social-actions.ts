/*
 * Carries out what users do to each other's posts and stores, and ties each deed to its control in
 * socialActions. The pattern is the same throughout: write to the server, tell the user, then
 * bring the lists on screen up to date, partly by hand and partly by reading them again. A failed
 * write throws before any of the later steps.
 */
import { api } from "../client/api";
import type { Action } from "../client/area";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { writeOrCheck } from "../client/unkeyed-writes";
import { fieldOf } from "../common/dom";
import { notify } from "../shell/toast";
import { changeComments } from "./discover-comments";
import { discoverPosts } from "./discover-feed";
import { toggleFollow } from "./follows";
import { readStore, storeOwner } from "./store-screen";

/** What a user does around others: stores, follows, the discover feed. */
export const socialActions: Action[] = [
  { control: "#storeFollow", run: followStoreOwner },

  { control: "[data-discover-follow]", run: ({ dataset }) => followAuthor(dataset.discoverFollow ?? "") },
  { control: "[data-discover-like]", run: ({ dataset }) => likePost(dataset.discoverLike ?? "") },
  { control: "#kvlDiscoverCommentForm", on: "submit", run: writeComment },
  { control: "[data-real-comment-delete]", run: deleteComment },
];

async function followStoreOwner() {
  const owner = storeOwner();
  // There is no owner until the first page of the store has been read.
  if (!owner) return;
  const follows = await toggleFollow(owner);
  notify(follows ? "关注关系已保存到真实后端" : "已取消关注");
  // toggleFollow changes the list of follows but not the store, whose follower count has to be
  // read again.
  void readStore();
}

async function followAuthor(authorId: string) {
  // The button holds only an id, while toggleFollow needs the whole person, so the author is taken
  // from a post in the feed.
  const author = discoverPosts.value.find((post) => post.author?.id === authorId)?.author;
  if (author) notify((await toggleFollow(author)) ? "关注成功" : "已取消关注");
}

async function likePost(postId: string) {
  // A function, because the check after a doubtful write has to look at the posts as they are
  // then, while post below keeps the state from before the write.
  const known = () => discoverPosts.value.find(({ id }) => id === postId);
  const post = known();
  if (!post) throw new Error("未找到真实动态");
  const route = post.likedByMe ? "DELETE /discover/posts/:id/like" : "PUT /discover/posts/:id/like";
  await writeOrCheck(api(route, { id: postId }), discoverPosts, () => known()?.likedByMe === !post.likedByMe);
  // Reckoned from the state before the write: 5 likes become 6, or 4 if the user had liked it.
  // Even if the posts were read again during the check, the like is not counted twice.
  const liked = { likedByMe: !post.likedByMe, likeCount: post.likeCount + (post.likedByMe ? -1 : 1) };
  discoverPosts.set(
    discoverPosts.value.map((other) => (other.id === postId ? { ...other, ...liked } : other)),
  );
  notify(post.likedByMe ? "已取消点赞" : "点赞已保存到真实后端");
}

async function writeComment(form: HTMLElement) {
  const { postId = "", draft } = form.dataset;
  // Trimmed before the check, so a comment of blanks alone is refused.
  const content = fieldOf(form, "content").value.trim();
  if (!content) throw new Error("请输入评论内容");
  const { comment } = await keyedWrite(
    { prefix: "discover-comment", scope: [postId, content], name: "评论", draft },
    (clientRequestId) =>
      api("POST /discover/posts/:id/comments", { id: postId, body: { content, clientRequestId } }),
  );
  notify("评论已写入真实后端");
  // The comment goes on top, and an entry with the same id is dropped first, so it can't stand in
  // the list twice.
  changeComments(postId, (comments) => [comment, ...comments.filter(({ id }) => id !== comment.id)]);
  // The comment count on the card comes from the feed, so that is read again too.
  void refresh(discoverPosts);
}

async function deleteComment({ dataset }: HTMLElement) {
  if (!confirm("确认删除这条评论吗？")) return;
  await api("DELETE /discover/comments/:id", { id: dataset.realCommentDelete ?? "" });
  notify("评论已删除");
  // Reached only after the server has accepted the deletion. The refresh inside follows the change
  // made here.
  changeComments(dataset.postId ?? "", (comments) =>
    comments.filter(({ id }) => id !== dataset.realCommentDelete),
  );
  void refresh(discoverPosts);
}
