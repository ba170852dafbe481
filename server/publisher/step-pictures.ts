import { and, eq, sql } from "drizzle-orm";
import { PICTURE_BYTES, PICTURE_MEGABYTES, UNREADABLE_PICTURE } from "../../contract/choices";
import type { Id } from "../../contract/common";
import type { StepDetail } from "../../contract/tasks";
import { hasPicture } from "../../rules/publishing-checks";
import { Refusal } from "../base/refusal";
import type { Tx } from "../database/connection";
import { files } from "../database/schema";
import { type Content, decodeDataUrl, keepPictures, picturesIn } from "../files/pictures";
import { picturePath } from "../http/picture-address";

const hasNewPicture = (step: StepDetail) => hasPicture(step) && step.asset.startsWith("data:");

/** The pictures that a form brings along, in the order of their steps. */
export async function newStepPictures({ stepDetails = [] }: { stepDetails?: StepDetail[] }) {
  const contents: Content[] = [];
  for (const [index, step] of stepDetails.entries()) {
    if (!hasNewPicture(step)) continue;
    const stepNumber = index + 1;
    if ((await decodeDataUrl(step.asset)).length > PICTURE_BYTES)
      throw refusal(`第${stepNumber}步的图片不能超过${PICTURE_MEGABYTES}MB`, stepNumber);
    contents.push(...(await picturesIn([step.asset], () => refusal(UNREADABLE_PICTURE, stepNumber))));
  }
  return contents;
}

/** The steps as a task keeps them: each picture is a stored one of its publisher, named without a host. */
export async function storedSteps(
  tx: Tx,
  ownerId: Id<"user">,
  steps: StepDetail[],
  newPictures: Id<"file">[],
): Promise<StepDetail[]> {
  const newPaths = await keepPictures(tx, newPictures);
  async function keep(step: StepDetail, stepNumber: number) {
    // A picture from anywhere else could change after the platform has approved it.
    const path = hasNewPicture(step) ? newPaths.shift() : await ownPicture(tx, ownerId, step.asset);
    if (!path) throw refusal(`请重新上传第${stepNumber}步的图片`, stepNumber);
    return path;
  }

  const stored: StepDetail[] = [];
  for (const [index, step] of steps.entries()) {
    const { type, instruction, proof, asset } = step;
    const picture = hasPicture({ type }) && asset ? await keep(step, index + 1) : "";
    stored.push({ type, instruction, proof, asset: type === "url" ? asset : picture });
  }
  return stored;
}

async function ownPicture(tx: Tx, ownerId: Id<"user">, address: string) {
  const [id] = /[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.exec(address.slice(-36)) ?? [];
  if (!id || !address.endsWith(picturePath(id))) return null;
  const isOwn = and(eq(files.id, sql`${id}`), eq(files.ownerId, ownerId), eq(files.purpose, "picture"));
  // An avatar cannot be a step's picture, because it is deleted when the user replaces it.
  const lasts = eq(files.usedBy, files.id);
  return (await tx.$count(files, and(isOwn, lasts))) > 0 ? picturePath(id) : null;
}

function refusal(message: string, stepNumber: number) {
  return new Refusal("INPUT_INVALID", message, { details: { field: "stepDetails", stepNumber } });
}
