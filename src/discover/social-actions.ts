import type { Action } from "../backend/actions";
import { api } from "../backend/api";
import { keyedWrite } from "../backend/keyed-writes";
import { refresh } from "../backend/remote";
import { notify } from "../shell/toast";
import { openComments } from "./discover-comments";
import { discoverPosts } from "./discover-feed";
import { followed, isFollowed, readStore, storeOwnerId } from "./store-screen";

/** What a user does around others: stores, follows, the discover feed. */
export const socialActions: Action[] = [
  { control: "#storeFollow", run: followStoreOwner },

  { control: "[data-discover-follow]", run: ({ dataset }) => followAuthor(dataset.discoverFollow ?? "") },
  { control: "[data-discover-like]", run: ({ dataset }) => likePost(dataset.discoverLike ?? "") },
  { control: "#kvlDiscoverCommentForm", on: "submit", run: writeComment },
  { control: "[data-real-comment-delete]", run: deleteComment },
];

async function followStoreOwner() {
  const ownerId = storeOwnerId();
  if (!ownerId) return;
  const follows = await toggleFollow(ownerId);
  await readStore(ownerId);
  notify(follows ? (__DEMONSTRATION__ ? "关注成功" : "关注关系已保存到真实后端") : "已取消关注");
}

async function followAuthor(authorId: string) {
  notify((await toggleFollow(authorId)) ? "关注成功" : "已取消关注");
}

/** Tells whether the user is followed now. */
async function toggleFollow(userId: string): Promise<boolean> {
  const follows = !isFollowed(userId);
  await api(follows ? "POST /users/:id/follow" : "DELETE /users/:id/follow", { id: userId });
  await refresh(followed);
  return follows;
}

async function likePost(postId: string) {
  const post = discoverPosts.value.find(({ id }) => id === postId);
  if (!post) throw new Error("未找到真实动态");
  await api(post.likedByMe ? "DELETE /discover/posts/:id/like" : "PUT /discover/posts/:id/like", {
    id: postId,
  });
  await refresh(discoverPosts);
  notify(post.likedByMe ? "已取消点赞" : __DEMONSTRATION__ ? "已点赞" : "点赞已保存到真实后端");
}

async function writeComment(control: HTMLElement) {
  const form = control as HTMLFormElement;
  const postId = form.dataset.postId ?? "";
  const content = String(new FormData(form).get("content")).trim();
  if (!content) throw new Error("请输入评论内容");
  await keyedWrite({ prefix: "discover-comment", scope: [postId, content] }, (clientRequestId) =>
    api("POST /discover/posts/:id/comments", { id: postId, body: { content, clientRequestId } }),
  );
  form.reset();
  await refresh(discoverPosts);
  await openComments(postId);
  notify("评论已写入真实后端");
}

async function deleteComment({ dataset }: HTMLElement) {
  if (!confirm("确认删除这条评论吗？")) return;
  await api("DELETE /discover/comments/:id", { id: dataset.realCommentDelete ?? "" });
  await refresh(discoverPosts);
  await openComments(dataset.postId ?? "");
  notify("评论已删除");
}
