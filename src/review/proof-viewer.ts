/*
 * Shows one proof picture of a submission in a dialog and saves it as a file. Both steps look the
 * picture up in proofsOf by zero-based position and stop with a toast if it has no address. They
 * share the module's saving flag: saveProof sets it and redraws, and the dialog reads it at each
 * draw to word its button.
 */
import { fetchFile, saveFile } from "../client/files";
import { html } from "../common/markup";
import { proofsOf } from "../publisher/proofs";
import { memberNumber, type Submission } from "../publisher/submissions";
import { openDialog } from "../shell/dialog";
import { redraw } from "../shell/redraw";
import { showToast } from "../shell/toast";

export function openProofViewer(submission: Submission, position: number) {
  const proofs = proofsOf(submission);
  const address = proofs[position]?.address;
  if (!address) return showToast("验证图不存在");
  const number = position + 1;
  openDialog({
    title: `验证图 ${number}/${proofs.length}`,
    draw: () => html`<button type="button" class="review-proof" data-review-proof-zoom aria-label="全屏查看验证图${number}"><img src="${address}" alt="验证图${number}"></button>
<div class="actions even">
  <button type="button" class="btn" data-publisher-dialog="close">关闭原图</button>
  <button type="button" class="btn primary" data-review-proof-save="true" data-review-proof-source="${address}" data-review-proof-index="${number}">${isSaving ? "保存中..." : "保存原图"}</button>
</div>`,
  });
}

let isSaving = false;

export async function saveProof(submission: Submission, position: number) {
  const { address, contentType } = proofsOf(submission)[position] ?? {};
  if (!address) return showToast("原图地址不存在");
  // Position 0 of a JPEG gives a name that ends in "-1.jpg"; without a type the ending is "png".
  const named = (type = "") => `任务截图-${memberNumber(submission)}-${position + 1}.${endingOf(type)}`;
  isSaving = true;
  redraw();
  try {
    // A browser names a file as asked only when the page holds its bytes.
    const fetched = contentType ? undefined : await fetchFile(address).catch(() => undefined);
    // Undefined only when the type was not known and the fetch failed too. The address itself is
    // then handed over for saving, and the toast claims no more than that saving was requested.
    const type = contentType ?? fetched?.type;
    saveFile(fetched ?? address, named(type));
    showToast(type === undefined ? "已发起原图保存" : "原图已开始保存");
  } catch {
    showToast("原图保存失败，请稍后重试");
  } finally {
    isSaving = false;
    redraw();
  }
}

function endingOf(contentType: string): string {
  // The match stops at the first character that is not a word character, so "image/svg+xml" gives
  // "svg".
  const kind = /^image\/(\w+)/i.exec(contentType)?.[1]?.toLowerCase() ?? "png";
  return kind === "jpeg" ? "jpg" : kind;
}
