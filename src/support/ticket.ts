import type { Id } from "../../contract/common";
import { api, type ReplyOf } from "../client/api";
import { ApiError } from "../client/api-error";
import { type Remote, refresh, remote } from "../client/remote";
import { holds, writeOrCheck } from "../client/unkeyed-writes";
import { notify } from "../shell/toast";
import { sendMessage, typedIn } from "./message-forms";

export type Conversation = ReplyOf<"GET /support/tickets/:id">;

/** The ticket on the screen */
export interface ShownTicket {
  id: string;
  source: Remote<Conversation | null>;
  /** The version when the user began to close or rate it: what came later they may not have read. */
  begunAt?: number | undefined;
  /** Set while messages from before this one are on the screen, in place of the newest */
  before?: Id<"message"> | undefined;
}

export function ticketToShow(id: string): ShownTicket {
  const shown: ShownTicket = {
    id,
    source: remote(() => api("GET /support/tickets/:id", { id, query: { before: shown.before } }), null),
  };
  return shown;
}

export async function reply(shown: ShownTicket, form: HTMLElement) {
  const { id, source } = shown;
  try {
    await sendMessage("support-reply", form, id, (body) =>
      api("POST /support/tickets/:id/messages", { id, body }),
    );
    shown.begunAt = undefined;
    shown.before = undefined;
  } finally {
    void refresh(source);
  }
}

export async function close(shown: ShownTicket, form: HTMLElement) {
  if (!confirm("确认主动关闭这张客服工单吗？")) return;
  const reason = typedIn(form, "reason");
  await writeAsSeen(shown, { status: "closed" }, (expectedVersion) =>
    api("POST /support/tickets/:id/close", {
      id: shown.id,
      body: { expectedVersion, ...(reason && { reason }) },
    }),
  );
  notify("客服工单已关闭");
}

export async function rate(shown: ShownTicket, form: HTMLElement) {
  const rating = Number(typedIn(form, "rating"));
  const comment = typedIn(form, "comment");
  await writeAsSeen(shown, { satisfactionRating: rating }, (expectedVersion) =>
    api("POST /support/tickets/:id/rating", {
      id: shown.id,
      body: { rating, expectedVersion, ...(comment && { comment }) },
    }),
  );
  notify("服务评价已保存");
}

async function writeAsSeen(
  shown: ShownTicket,
  effect: Partial<Conversation["ticket"]>,
  request: (version: number) => Promise<unknown>,
) {
  const { source } = shown;
  try {
    const write = request(shown.begunAt ?? source.value?.ticket.version ?? 0);
    await writeOrCheck(write, source, () => holds(source.value?.ticket, effect));
  } catch (error) {
    // What was typed stays. Once the news is on the screen, a further press sends it.
    if (error instanceof ApiError && error.code === "SUPPORT_TICKET_VERSION_CONFLICT")
      shown.begunAt = undefined;
    void refresh(source);
    throw error;
  }
  shown.begunAt = undefined;
  if (source.value) source.set({ ...source.value, ticket: { ...source.value.ticket, ...effect } });
  void refresh(source);
}
