import { fetchFile, saveFile } from "../backend/files";
import { html } from "../common/markup";
import { openDialog } from "../shell/dialog";
import { showToast } from "../shell/toast";
import { proofsOf } from "./proofs";
import { memberNumber } from "./submission-texts";
import type { Submission } from "./submissions";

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
  <button type="button" class="btn primary" data-review-proof-save="true" data-review-proof-source="${address}" data-review-proof-index="${number}">保存原图</button>
</div>`,
  });
}

export async function saveProof(submission: Submission, position: number) {
  const { address, contentType } = proofsOf(submission)[position] ?? {};
  if (!address) return showToast("原图地址不存在");
  const named = (type = "") => `任务截图-${memberNumber(submission)}-${position + 1}.${endingOf(type)}`;
  if (contentType) {
    saveFile(address, named(contentType));
    return showToast("原图已开始保存");
  }
  // A browser names a file as asked only when the page holds its bytes.
  const picture = await fetchFile(address).catch(() => undefined);
  saveFile(picture ?? address, named(picture?.type));
  showToast(picture ? "原图已开始保存" : "已发起原图保存");
}

function endingOf(contentType: string): string {
  const kind = /^image\/(\w+)/i.exec(contentType)?.[1]?.toLowerCase() ?? "png";
  return kind === "jpeg" ? "jpg" : kind;
}
