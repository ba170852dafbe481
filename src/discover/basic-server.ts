import type { DiscoverComment } from "../../contract/discover";
import type { ServerTask } from "../../contract/tasks";
import { storeCounts } from "../../rules/stores";
import { ownUserId } from "../client/account";
import { api } from "../client/api";
import { madeAmong, supplement } from "../client/replies";
import { asViewed, isSameText } from "../tasks/basic-server";
import { taskById } from "../tasks/tasks";

/** A task of which only some is told here is as it was told before, if it was. */
const asTold = (task: ServerTask) => (task.unitRewardMicros ? task : taskById(task.id));

supplement({
  "GET /users/:id/store"({ store }, sent) {
    if (!sent || sent.nextBefore !== undefined) return undefined;
    const { id: publisherId, avatarUrl: publisherAvatarUrl } = store.user;
    // A store may tell no more of its tasks than these two figures.
    const tasks = store.tasks.map((task) => {
      const { availableSlots, completedCount } = task;
      const terms = asTold(task) ?? task;
      return asViewed({ ...terms, publisherId, publisherAvatarUrl, availableSlots, completedCount });
    });
    return { store: { ...store, tasks, ...storeCounts(tasks) }, nextBefore: null };
  },
  "GET /discover/posts": (reply, sent) => sent && { ...reply, tasks: reply.tasks.map(asViewed) },
  "GET /discover/posts/:id": ({ post, relatedTasks }, sent) =>
    sent && {
      post,
      // Of these, only the ids are sure to be there.
      relatedTasks: relatedTasks.flatMap((task) => asTold(task) ?? []).map(asViewed),
    },
  async "POST /discover/posts/:id/comments"({ comment }, _sent, { id, body }) {
    if (comment?.content) return undefined;
    const { items } = await api("GET /discover/posts/:id/comments", { id });
    const isWritten = ({ user, content }: DiscoverComment) =>
      user.id === ownUserId() && isSameText(content, body.content);
    return { comment: madeAmong(items, isWritten) };
  },
});
