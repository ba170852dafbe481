import { statusMessage } from "../common/problem";
import { redraw } from "../shell/redraw";
import { remote } from "./remote";

/** The server pages in two ways: by a cursor (`before`), or by offset. */
type Page = { items: unknown[] } & ({ nextBefore: string | null } | { total: number });

/** Where the next page begins. An endpoint takes one of the two. */
interface From {
  before: string | undefined;
  offset: number;
}

/** A list that is read page by page, as far as the user has scrolled. Screens end it with `moreOf`. */
export interface Paged<P extends Page> {
  readonly items: P["items"];
  /** The first page's reply, which also has the counts and sums */
  readonly first: P | undefined;
  readonly isRead: boolean;
  readonly hasMore: boolean;
  readonly problem: string;
  /** Reads anew as many pages as there are, so that the user keeps his place. */
  read: () => Promise<void>;
  /** As with a `remote` */
  readOnce: () => Promise<void>;
  readMore: () => Promise<void>;
  /** Applies a write's result locally: changes or drops items, page by page. */
  change: (changed: (items: P["items"]) => P["items"]) => void;
  /** Puts one page in the place of all that were read. */
  set: (page: P) => void;
  /** Lets go of all pages but the first, as when a screen is entered anew. */
  rewind: () => void;
  /** Empties it, for when the query changes. */
  forget: () => void;
}

interface Options {
  /**
   * For a list that may be thousands of rows long: only the first page and those in sight are read anew. Its rows must
   * come by descending `id`, by which it is paged.
   */
  rowsInSight?: () => { first: number; last: number };
  /** As with a `remote`: for a list that explains a figure */
  retries?: boolean;
}

/** `paged(({ before }) => api("GET /conversations", { query: { before } }))` */
export function paged<P extends Page>(
  ask: (from: From) => Promise<P>,
  { rowsInSight, retries = false }: Options = {},
): Paged<P> {
  const pages = remote<P[]>(readAnew, [], { retries });
  let more: { after: P[]; done: Promise<void>; problem?: string } | undefined;

  async function readAnew(): Promise<P[]> {
    const known = pages.value;
    const read =
      rowsInSight && known.length > 1 ? await readInSight(known, rowsInSight()) : [await ask(after([]))];
    // The user may have scrolled on meanwhile.
    while (read.length < pages.value.length && hasMore(read)) {
      const end = after(pages.value.slice(0, read.length));
      const next = rowsInSight && end.before === after(read).before && pages.value[read.length];
      read.push(next || (await ask(after(read))));
    }
    return read;
  }

  function readInSight(known: P[], { first, last }: { first: number; last: number }): Promise<P[]> {
    const isInSight = (at: number) =>
      after(known.slice(0, at)).offset <= last && after(known.slice(0, at + 1)).offset > first;
    return Promise.all(known.map((page, at) => (at === 0 || isInSight(at) ? readOneAnew(known, at) : page)));
  }

  /** It still ends where the next page begins, however many rows have come or gone. */
  async function readOneAnew(known: P[], at: number): Promise<P> {
    const { before: end } = after(known.slice(0, at + 1));
    const first = await ask(after(known.slice(0, at)));
    if (!end || at === known.length - 1) return first;
    const read = [first];
    while ((after(read).before ?? end) > end) read.push(await ask(after(read)));
    const items = read.flatMap((page) => page.items).filter((item) => (item as { id: string }).id >= end);
    return { ...first, items, nextBefore: end };
  }

  async function readNext(known: P[]) {
    try {
      const next = await ask(after(known));
      if (pages.value === known) pages.extend([...known, next]);
      // The list was read anew meanwhile, and may end elsewhere.
      else if (pages.value.length === known.length) await readMore();
    } catch (error) {
      if (more?.after === known) more.problem = statusMessage(error);
      redraw();
      throw error;
    }
  }

  async function readMore() {
    const known = pages.value;
    if (!hasMore(known)) return;
    if (more?.after !== known || more.problem) more = { after: known, done: readNext(known) };
    return more.done;
  }

  return {
    get items() {
      return pages.value.flatMap(({ items }) => items);
    },
    get first() {
      return pages.value[0];
    },
    get isRead() {
      return pages.isRead;
    },
    get hasMore() {
      return hasMore(pages.value);
    },
    get problem() {
      return (pages.isRead ? more?.after === pages.value && more.problem : pages.problem) || "";
    },
    read: pages.read,
    readOnce: pages.readOnce,
    readMore,
    change(changed) {
      if (pages.isRead) pages.set(pages.value.map((page) => ({ ...page, items: changed(page.items) })));
    },
    set: (page) => pages.set([page]),
    rewind() {
      if (pages.value.length > 1) pages.set(pages.value.slice(0, 1));
    },
    forget: pages.forget,
  };
}

function after(pages: Page[]): From {
  const last = pages[pages.length - 1];
  return {
    before: (last && "nextBefore" in last && last.nextBefore) || undefined,
    offset: pages.reduce((sum, { items }) => sum + items.length, 0),
  };
}

function hasMore(pages: Page[]): boolean {
  const last = pages[pages.length - 1];
  if (!last) return false;
  return "nextBefore" in last
    ? Boolean(last.nextBefore)
    : last.items.length > 0 && after(pages).offset < last.total;
}
