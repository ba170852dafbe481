import { and, eq, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { StepDetail } from "../../contract/tasks";
import { hasPicture } from "../../rules/publishing-checks";
import type { Asked } from "../asked";
import type { Tx } from "../database/connection";
import { files } from "../database/schema";
import { picturePath } from "../files/picture-address";
import { decodeDataUrl, storePicture } from "../files/pictures";
import { Refusal } from "../refusal";

const MOST_BYTES = 8 * 1024 * 1024;

/** The steps as a task keeps them: each picture is a stored one of its publisher, named without a host. */
export async function storedSteps(
  tx: Tx,
  { user, storage }: Pick<Asked, "user" | "storage">,
  steps: StepDetail[],
): Promise<StepDetail[]> {
  async function keep(asset: string, stepNumber: number) {
    if (asset.startsWith("data:")) {
      const bytes = decodeDataUrl(asset);
      if (bytes.length > MOST_BYTES) throw refusal(`第${stepNumber}步的图片不能超过8MB`, stepNumber);
      return storePicture(tx, storage, user.id, bytes);
    }
    // A picture from anywhere else could change after the platform has approved it.
    const path = await ownPicture(tx, user.id, asset);
    if (!path) throw refusal(`请重新上传第${stepNumber}步的图片`, stepNumber);
    return path;
  }

  const stored: StepDetail[] = [];
  for (const [index, { type, instruction, proof, asset }] of steps.entries()) {
    const picture = hasPicture({ type }) && asset ? await keep(asset, index + 1) : "";
    stored.push({ type, instruction, proof, asset: type === "url" ? asset : picture });
  }
  return stored;
}

async function ownPicture(tx: Tx, ownerId: Id<"user">, address: string) {
  const [id] = /[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.exec(address.slice(-36)) ?? [];
  if (!id || !address.endsWith(picturePath(id))) return null;
  const isOwn = and(eq(files.id, sql`${id}`), eq(files.ownerId, ownerId), eq(files.purpose, "picture"));
  return (await tx.$count(files, isOwn)) > 0 ? picturePath(id) : null;
}

function refusal(message: string, stepNumber: number) {
  return new Refusal("INPUT_INVALID", message, { details: { field: "stepDetails", stepNumber } });
}
