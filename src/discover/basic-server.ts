import { storeCounts } from "../../rules/stores";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { supplement } from "../client/replies";
import { asViewed, madeAmong } from "../tasks/basic-server";
import { taskById } from "../tasks/tasks";

supplement({
  "GET /users/:id/store"({ store }, sent) {
    if (!sent || sent.nextBefore !== undefined) return undefined;
    const { id: publisherId, avatarUrl: publisherAvatarUrl } = store.user;
    // A store may tell no more of its tasks than these two figures.
    const tasks = store.tasks.map(({ availableSlots, completedCount, ...task }) => {
      const known = taskById(task.id) ?? { ...task, publisherId, publisherAvatarUrl };
      return asViewed({ ...known, availableSlots, completedCount });
    });
    return { store: { ...store, tasks, ...storeCounts(tasks) }, nextBefore: null };
  },
  "GET /discover/posts": (reply, sent) => sent && { ...reply, tasks: reply.tasks.map(asViewed) },
  "GET /discover/posts/:id": ({ post, relatedTasks }, sent) =>
    sent && {
      post,
      // Of these, only the ids are sure to be there.
      relatedTasks: relatedTasks.flatMap((task, at) =>
        sent.relatedTasks?.[at]?.title ? asViewed(task) : (taskById(task.id) ?? []),
      ),
    },
  async "POST /discover/posts/:id/comments"({ comment }, _sent, { id }) {
    if (comment?.content) return undefined;
    const { items } = await api("GET /discover/posts/:id/comments", { id });
    return { comment: madeAmong(items, ({ user }) => user.id === ownUserId()) };
  },
});
