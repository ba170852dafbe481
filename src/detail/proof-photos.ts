import type { ServerApplication } from "../../contract/applications";
import { byId } from "../common/dom";
import { openPicker, shrinkPicture } from "../shell/pictures";
import { moved } from "../shell/place";
import { redrawNow } from "../shell/redraw";
import { markToast, notify, notifyUnlessInUse } from "../shell/toast";
import { applicationById } from "../tasks/applications";
import { keepStep } from "./proof-drafts";
import { canEditProof } from "./sent-proofs";

interface ProofPlace {
  applicationId: string;
  step: number;
}
/** What the open picker is for */
let picking: ProofPlace | null = null;

/** Made smaller one after the other: an old phone has no memory for several photos at once. */
const shrinking: ProofPlace[] = [];
let lastShrunk = Promise.resolve();

/** Until their pictures are small, these steps still hold those chosen before. */
export const stepsBeingShrunk = ({ id }: ServerApplication) =>
  shrinking.filter(({ applicationId }) => applicationId === id).map(({ step }) => step);

/**
 * Steps whose last photo was refused, each with whether anything has been told since. Its worker may have been in the
 * gallery for the next one when a toast said so.
 */
const refused = new Map<string, () => boolean>();
const occasionOf = ({ id, revision }: ServerApplication, step: number) => `${id}:${revision}:${step}`;
export const isPhotoRefused = (application: ServerApplication, step: number) =>
  refused.has(occasionOf(application, step));

export function startPhotos() {
  byId("proofUpload").addEventListener("change", keepChosenPhoto);
}

export function choosePhoto(application: ServerApplication, step: number) {
  if (stepsBeingShrunk(application).includes(step)) return;
  // Another task that was asked for before would now come up in his way.
  moved();
  picking = { applicationId: application.id, step };
  openPicker("proofUpload");
}

function keepChosenPhoto() {
  const file = byId<HTMLInputElement>("proofUpload").files?.[0];
  if (!file || !picking) return;
  const place = picking;
  shrinking.push(place);
  redrawNow();
  lastShrunk = lastShrunk.then(() => keepSmaller(file, place));
}

async function keepSmaller(file: File, { applicationId, step }: ProofPlace) {
  try {
    const picture = await shrinkPicture(file, "proof");
    const application = applicationById(applicationId);
    if (!application || !canEditProof(application)) return;
    keepStep(application, step, picture);
    const occasion = occasionOf(application, step);
    const isRefusalInSight = refused.get(occasion)?.() === false;
    refused.delete(occasion);
    // Another step's picture may have failed just now, and its worker must hear it.
    const tell = isRefusalInSight ? notify : notifyUnlessInUse;
    tell("图片已压缩，提交时将写入后端");
  } catch (error) {
    const application = applicationById(applicationId);
    if (!application) return;
    notify((error as Error).message);
    refused.set(occasionOf(application, step), markToast());
  } finally {
    shrinking.shift();
    redrawNow();
  }
}
