import type { Id } from "../../contract/common";
import { api } from "../client/api";
import { fetchFile } from "../client/files";
import { html } from "../common/markup";
import { statusMessage } from "../common/problem";
import { redraw } from "../shell/redraw";
import { memberName, type Submission } from "./submissions";

/** On its way while it has neither an address nor a problem */
export interface ProofFile {
  address?: string;
  contentType?: string;
  problem?: string;
  arrival?: Promise<void>;
}

/** A link shows what was handed in last, so pictures are kept by revision: they never stand for another. */
const kept = new Map<string, ProofFile[]>();
const keyOf = ({ id, revision }: Submission) => `${id} ${revision}`;

export function proofsOf(submission: Submission): ProofFile[] {
  return kept.get(keyOf(submission)) ?? (submission.proofFiles ?? []).map(() => ({}));
}

export const isLoading = ({ address, problem }: ProofFile) => !address && !problem;

/** A record may hold its pictures itself. The screens ask for them one by one, as for files. */
export const withFiles = (submission: Submission): Submission => ({
  ...submission,
  proofFiles: submission.proofFiles?.length
    ? submission.proofFiles
    : (submission.payload?.proofs ?? []).map((_proof, at) => ({ fileId: String(at) as Id<"file"> })),
});

function addressInRecord(submission: Submission, position: number) {
  const proof = submission.payload?.proofs[position];
  return proof && proofAddress(submission, proof, position);
}

/** A link works once, so the picture itself is fetched. */
export async function fetchProof(submission: Submission, n: number): Promise<Blob> {
  const address = addressInRecord(submission, n);
  if (address) return fetchFile(address);
  const { id } = submission;
  const body = { expiresInSeconds: 300, maxDownloads: 1 } as const;
  const { singleUse, url } = await api("POST /publisher/applications/:id/proofs/:n/token", { id, n, body });
  if (singleUse !== true) throw new Error("验证图下载授权不是单次链接");
  return fetchFile(url);
}

/** Fetches those that are not there, at first or after a failure, and waits for those on their way. Never fails. */
export async function loadProofs(submission: Submission) {
  const proofs = proofsOf(submission);
  kept.set(keyOf(submission), proofs);
  async function load(position: number) {
    try {
      const picture = await fetchProof(submission, position);
      if (kept.get(keyOf(submission)) !== proofs) return;
      proofs[position] = { address: URL.createObjectURL(picture), contentType: picture.type };
    } catch (error) {
      proofs[position] = { problem: statusMessage(error) };
    }
    redraw();
  }
  proofs.forEach(({ address, arrival }, position) => {
    if (address || arrival) return;
    const inRecord = addressInRecord(submission, position);
    proofs[position] = inRecord ? { address: inRecord } : { arrival: load(position) };
  });
  redraw();
  await Promise.all(proofs.map(({ arrival }) => arrival));
}

/** Frees the pictures of all others. */
export function keepProofsOf(submissions: Submission[]) {
  const wanted = new Set(submissions.map(keyOf));
  for (const [key, proofs] of kept) {
    if (wanted.has(key)) continue;
    kept.delete(key);
    for (const { address, contentType } of proofs) if (address && contentType) URL.revokeObjectURL(address);
  }
}

/** Pictures that the page around the app gives */
export function giveProofs(submission: Submission, sources: unknown[]) {
  const given = sources.map((source) => String(source ?? "").trim()).filter(Boolean);
  const proofs = given.map((source, position) => ({ address: proofAddress(submission, source, position) }));
  kept.set(keyOf(submission), proofs);
  redraw();
}

/** What is no address is shown as a card with its text. */
export function proofAddress(submission: Submission, source: string, position: number): string {
  if (/^(https?:|data:image\/|blob:)/i.test(source)) return source;
  const lines = ["榕帆集任务验证图", `${memberName(submission)} · 验证图${position + 1}`, source];
  const card = html`<svg xmlns="http://www.w3.org/2000/svg" width="720" height="480" font-size="32" text-anchor="middle"><rect width="720" height="480" rx="24" fill="#f6f1ea"/>${lines.map((line, at) => html`<text x="360" y="${170 + at * 80}">${line}</text>`)}</svg>`;
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(card.text)}`;
}
