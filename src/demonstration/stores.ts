/*
 * Answers requests for a user's store and for the lists of who follows whom. A fixed list of
 * people stands in for the users, and the sample user's own follows are kept as marks that the two
 * follow requests add and remove. The store reply and the sample user's following list read those
 * marks on each request, so a follow shows in the next reply. Tasks and ratings come from the
 * demonstration's current data, filtered by publisher.
 */
import type { Id, UserRef } from "../../contract/common";
import type { Reply } from "../../contract/endpoint";
import type { Follow, ListFollowers, ListFollowing, ReadStore } from "../../contract/stores";
import { reputationScore } from "../../rules/reputation";
import { storeCounts } from "../../rules/stores";
import { refusal, type SimulatedRequest } from "../client/demonstration";
import { getApplicationRatings } from "../tasks/ratings";
import { accountRecord, sampleUser } from "./account";
import { keptMarks } from "./kept";
import { publishers } from "./sample-tasks";
import { tasksNow } from "./tasks";

/** Stores without a server. Of all who follow or are followed, a few stand in the lists. */
export const storeAnswers = {
  "GET /users/:id/store": readStore,
  "GET /users/:id/following": ({
    id,
  }: SimulatedRequest<typeof ListFollowing>): Reply<typeof ListFollowing> => ({
    items: id === sampleUser.id ? people.filter((person) => followed.has(person.id)) : threeOf(people, id),
  }),
  "GET /users/:id/followers": ({
    id,
  }: SimulatedRequest<typeof ListFollowers>): Reply<typeof ListFollowers> => ({
    items: threeOf([...people].reverse(), id),
    nextBefore: null,
  }),
  "POST /users/:id/follow": ({ id }: SimulatedRequest<typeof Follow>) => followed.add(id),
  "DELETE /users/:id/follow": ({ id }: SimulatedRequest<typeof Follow>) => followed.remove(id),
};

/**
 * The counts are figures to show and are far larger than the lists, which hold at most a few
 * people.
 */
interface Person extends UserRef {
  following: number;
  fans: number;
}

/**
 * Has the same fields as a publisher in sample-tasks, so that one mapping can turn both into a
 * Person.
 */
const member = (id: string, name: string, avatar: number, following: number, fans: number) => ({
  id: id as Id<"user">,
  name,
  avatarUrl: `./avatars/${avatar}.svg`,
  following,
  fans,
});

/** The two publishers come first. All names are invented. */
export const people: Person[] = [
  ...publishers,
  member("408126", "青禾任务铺", 2, 18, 5200),
  member("273954", "小鹿爱分享", 3, 46, 860),
  member("639207", "晚风拾光", 5, 12, 37),
  member("751483", "阿柚不加糖", 6, 63, 128),
  member("196342", "南山一棵松", 7, 9, 21),
].map(({ id, name, avatarUrl, following, fans }) => ({
  id,
  publicId: id,
  displayName: name,
  avatarUrl,
  following,
  fans,
}));

/**
 * The ids given here are the follows to begin with. They must occur in people, or the following
 * list leaves them out while the count includes them.
 */
const followed = keptMarks("korvel-demonstration-followed", [publishers[0].id, "408126", "273954"]);

/**
 * The owner is removed before the cut, so a person from the list still gets three others and never
 * themselves.
 */
const threeOf = (some: Person[], ownerId: string) => some.filter(({ id }) => id !== ownerId).slice(0, 3);

/**
 * The sample user comes first because their picture and following count can change: with three
 * marks they follow 25 + 3 = 28.
 */
function personOf(id: string): Person {
  if (id === sampleUser.id) {
    return {
      ...sampleUser,
      avatarUrl: accountRecord().avatarUrl,
      following: 25 + followed.all().length,
      fans: 18_000,
    };
  }
  // Any other id has to be in the list. An unknown one is refused here, so readStore stops before
  // it gathers anything.
  const person = people.find((person) => person.id === id);
  if (!person) throw refusal("用户不存在");
  // Returns a copy with one more fan while the sample user follows this person, 5201 instead of
  // 5200. The shared list keeps the plain number, so unfollowing needs no correction.
  return { ...person, fans: person.fans + Number(followed.has(id)) };
}

function readStore({ id }: SimulatedRequest<typeof ReadStore>): Reply<typeof ReadStore> {
  const { publicId, displayName, avatarUrl, following, fans } = personOf(id);
  const ratings = getApplicationRatings().filter(({ publisherId }) => publisherId === id);
  // Four stars or more count as good: of ratings with 5, 4 and 3 stars, two out of three.
  const goodRatings = ratings.filter(({ stars }) => stars >= 4).length;
  // The same filtered list is returned and counted, so the store's counts agree with the tasks it
  // shows.
  const tasks = tasksNow().filter(({ publisherId }) => publisherId === id);
  return {
    nextBefore: null,
    store: {
      user: {
        id,
        publicId,
        displayName,
        avatarUrl,
        bio: "",
        reputationScore: reputationScore({ ratings: ratings.length, goodRatings, reputationAdjust: 0 }),
      },
      tasks,
      ...storeCounts(tasks),
      followingCount: following,
      followersCount: fans,
    },
  };
}
