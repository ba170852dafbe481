/*
 * Fills in replies that lack what the app expects. A missing home configuration is built from the
 * app's first one and the announcements in GET /content, and an unpaged content reply is filtered
 * here.
 */
import { firstHomeConfiguration } from "../../rules/home";
import { api } from "../client/api";
import { supplement } from "../client/replies";
import { dateTimeText } from "../common/time-text";

supplement({
  async "GET /ui/home-config"({ config }, sent) {
    if (config || !sent) return undefined;
    const { items } = await api("GET /content", { query: { type: "announcement" } });
    const announced = items.map((item) => ({ ...item, date: dateTimeText(item.publishedAt) }));
    return { config: { ...firstHomeConfiguration, announcementEntry: { enabled: true, items: announced } } };
  },
  "GET /content"({ items }, sent, { query: { slug, audience } }) {
    // A reply that carries nextBefore is already paged and stays as it came.
    if (!sent || sent.nextBefore !== undefined) return undefined;
    const isAsked = (item: (typeof items)[number]) =>
      (!slug || slug === item.slug || slug === item.id) &&
      (!audience || audience === item.audience || item.audience === "all");
    return { items: items.filter(isAsked), nextBefore: null };
  },
});
