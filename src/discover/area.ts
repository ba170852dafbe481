/*
 * Assembles the discover area from its modules: the feed, the stores and the game trials are
 * started together, and their actions, entry points and host functions are gathered in one object
 * for the app's shell.
 */
import "./basic-server";
import "./discover.css";
import { ownUserId } from "../client/account";
import type { Area } from "../client/area";
import { openArticle } from "./discover-article";
import { openCommentsForHost } from "./discover-comments";
import { discoverPosts } from "./discover-feed";
import { endDiscoverSearch, readFeed, startDiscover } from "./discover-screen";
import { followed } from "./follows";
import { launchGameHall, startGameTrials } from "./game-trials";
import { socialActions } from "./social-actions";
import { openStore, startStore } from "./store-screen";

/** The feed of posts, and the stores of publishers. */
export const discover: Area = {
  // Sets up the three parts in turn when the area starts.
  start() {
    startDiscover();
    startStore();
    startGameTrials();
  },
  actions: [...socialActions, { control: "[data-game-trial-launch]", run: launchGameHall }],
  entries: { "my-store": () => openStore(ownUserId()) },
  read: readFeed,
  forget: endDiscoverSearch,
  host: { korvelOpenDiscoverArticle: openArticle, korvelOpenDiscoverComments: openCommentsForHost },
  // A function, so that each call reads the current posts and follows.
  hostState: () => ({ discoverPosts: discoverPosts.value, following: followed.value }),
};
