/*
 * Carries out what the user asks for on the privacy page: agreeing to new versions, making and
 * downloading a data copy, and requesting or withdrawing deletion. `privacyActions` ties each
 * control to its handler. The handlers send the request and then bring the shared `privacy` value
 * up to date, either from the reply or by reading it again. Refused deletions go to the view
 * through `showRefusal`, so that the reasons stay on the page.
 */
import type { DeletionBlocker, DeletionRequest } from "../../contract/privacy";
import { agreementVersion, privacyVersion } from "../../rules/agreements";
import { COOLING_OFF_DAYS, DATA_COPY_HOURS } from "../../rules/deadlines";
import { api } from "../client/api";
import { isRefusal } from "../client/api-error";
import type { Action } from "../client/area";
import { saveFile } from "../client/files";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { writeOrCheck } from "../client/unkeyed-writes";
import { fieldOf } from "../common/dom";
import { secondText } from "../common/time-text";
import { notify } from "../shell/toast";
import { emptyForms } from "./parts";
import { privacy } from "./privacy";
import { showRefusal } from "./privacy-view";

/**
 * The selectors must match the data attributes drawn by `privacy-view.ts`. A renamed attribute
 * would leave its control without a handler.
 */
export const privacyActions: Action[] = [
  { control: "[data-phase6-agreement-form]", on: "submit", run: acceptAgreements },
  { control: "[data-phase6-export-create]", run: createCopy },
  { control: "[data-phase6-export-download]", run: downloadCopy },
  { control: "[data-phase6-deletion-form]", on: "submit", run: askForDeletion },
  { control: "[data-phase6-deletion-cancel]", run: withdrawDeletion },
];

/** After a refusal or a lost reply the page may be behind. */
function readAndFail(error: unknown): never {
  // The read is not awaited, so the caller gets the original error at once. Returning `never` lets
  // `.catch(readAndFail)` keep the type of the successful reply.
  void refresh(privacy);
  throw error;
}

async function acceptAgreements(form: HTMLElement) {
  const consent = fieldOf(form, "agreementAccepted");
  if (!consent.checked) return notify("请先阅读并同意协议与隐私政策");
  const versions = { userAgreementVersion: agreementVersion, privacyPolicyVersion: privacyVersion };
  await api("POST /account/agreements", { body: { agreementAccepted: true, ...versions } }).catch(
    readAndFail,
  );
  // Another submission needs a fresh tick. A failed request does not get here and leaves the box
  // as it was.
  consent.checked = false;
  notify("协议授权记录已保存到真实账号");
  void refresh(privacy);
}

async function createCopy() {
  const { export: made } = await keyedWrite(
    { prefix: "data-export", scope: [], name: "生成数据副本" },
    (idempotencyKey) => api("POST /account/data-exports", { body: { format: "json", idempotencyKey } }),
  );
  // The new copy is shown at once, so that its button does not depend on reading the list.
  if (made) {
    // A repeated request may answer with a copy that is already listed. Dropping the same id first
    // keeps it from standing there twice.
    const others = privacy.value.dataExports.filter(({ id }) => id !== made.id);
    privacy.set({ ...privacy.value, dataExports: [made, ...others] });
  }
  notify(`个人数据副本已生成，${DATA_COPY_HOURS}小时内可读取`);
  void refresh(privacy);
}

async function downloadCopy({ dataset }: HTMLElement) {
  const id = dataset.phase6ExportDownload ?? "";
  const { data } = await api("GET /account/data-exports/:id", { id }).catch(readAndFail);
  // A reply without data still gives a valid file, holding `{}`.
  const file = new Blob([JSON.stringify(data ?? {}, null, 2)], { type: "application/json;charset=utf-8" });
  saveFile(file, `korvel-data-${id}.json`);
  notify("个人数据副本已读取并下载");
}

async function askForDeletion(form: HTMLElement) {
  if (
    !confirm(
      `账号注销将进入${COOLING_OFF_DAYS}天冷静期，到期后可能匿名化账号资料并退出全部设备。确认提交真实注销申请吗？`,
    )
  )
    return;
  // Both fields are read before `showRefusal` redraws the page, so the redraw cannot alter what is
  // sent.
  const password = fieldOf(form, "password").value;
  const reason = fieldOf(form, "reason").value.trim();
  // Kept from before the request, because `standingText` compares it with the reply after
  // `privacy` has been replaced.
  const known = privacy.value.deletion;
  showRefusal([]);
  try {
    const { deletion } = await keyedWrite(
      // The scope leaves out the password, because a fingerprint of the scope is stored on the device.
      { prefix: "account-deletion", scope: [known?.id, reason], name: "注销申请" },
      (idempotencyKey) => api("POST /account/deletion", { body: { password, reason, idempotencyKey } }),
    );
    // Only success empties the form. After a refusal the code skips this.
    emptyForms();
    if (deletion) privacy.set({ ...privacy.value, deletion });
    else void refresh(privacy);
    notify(standingText(deletion, known));
  } catch (error) {
    // `readAndFail` throws, so the lines below run for a blocked deletion and nothing else.
    if (!isRefusal(error) || error.code !== "ACCOUNT_DELETION_BLOCKED") readAndFail(error);
    const { details: blockers = [] } = (error.payload as { error: { details?: DeletionBlocker[] } }).error;
    showRefusal(blockers);
    // With no blockers the joined text is empty, and the error's own message stands in for it.
    notify(`暂不能注销：${reasonsOf(blockers) || error.message}`);
  }
}

const reasonsOf = (blockers: DeletionBlocker[]) => blockers.map(({ message }) => message).join("；");

/**
 * Tells a new request from one that already stood. An equal `requestedAt` before and after means
 * that nothing new was made, so the earliest date is shown; with no earlier request the two
 * differ, and the cooling-off text is used.
 */
function standingText(now: DeletionRequest | undefined, known: DeletionRequest | undefined) {
  if (now?.status === "blocked") return `已有注销申请，暂缓执行：${reasonsOf(now.blockers)}`;
  return now && now.requestedAt === known?.requestedAt
    ? `已有注销申请，最早执行 ${secondText(now.earliestExecutionAt)}`
    : `注销申请已提交，已进入${COOLING_OFF_DAYS}天冷静期`;
}

async function withdrawDeletion({ dataset }: HTMLElement) {
  if (!confirm("确认撤销当前账号注销申请吗？")) return;
  const id = dataset.phase6DeletionCancel ?? "";
  const write = api("DELETE /account/deletion/:id", { id }).then(({ deletion }) =>
    privacy.set({ ...privacy.value, deletion }),
  );
  // Looks at `privacy.value` at each call, so it sees a state that was read after the write began.
  const isWithdrawn = () => privacy.value.deletion?.status === "cancelled";
  await writeOrCheck(write, privacy, isWithdrawn).catch(readAndFail);
  notify("账号注销申请已撤销");
}
