import "./discover.css";
import { ownUserId } from "../backend/account";
import type { Area } from "../backend/area";
import { refresh } from "../backend/remote";
import { openComments } from "./discover-comments";
import { discoverPosts } from "./discover-feed";
import { startDiscover } from "./discover-screen";
import { socialActions } from "./social-actions";
import { followed, openStore, startStore } from "./store-screen";

/** The feed of posts, and the stores of publishers. */
export const discover: Area = {
  start() {
    startDiscover();
    startStore();
  },
  actions: socialActions,
  entries: { "my-store": () => openStore(ownUserId()) },
  read: () => refresh(discoverPosts, followed),
  host: { korvelOpenDiscoverComments: openComments },
  hostState: () => ({ discoverPosts: discoverPosts.value, following: followed.value }),
};
