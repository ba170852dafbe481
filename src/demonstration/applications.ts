/*
 * Answers the worker's requests about sign-ups from the workflow kept on the device. A request
 * finds its record, `advance` or `checkRepeat` applies the rules, and the changed record is saved
 * before the reply. What the rules forbid is thrown as a refusal, ahead of any saving. Ratings are
 * kept apart under their own key and joined to a sign-up when it is read.
 */
import type {
  ApplicationStatus,
  CancelApplication,
  ListOwnApplications,
  RatePublisher,
  ReadOwnApplication,
  ServerApplication,
  SignUp,
  SubmitProof,
} from "../../contract/applications";
import type { Reply } from "../../contract/endpoint";
import { listedSignUps } from "../../rules/applications";
import { maskAccount } from "../../rules/masks";
import { newId, refusal, type SimulatedRequest } from "../client/demonstration";
import { readStoredJson, store } from "../common/storage";
import { tellHost } from "../host/host-hooks";
import { proofAddress } from "../publisher/proofs";
import { isOpen } from "../tasks/applications";
import { askedSteps } from "../tasks/plain-steps";
import { getApplicationRatings, rememberOwnRating, setApplicationRatings, starsOf } from "../tasks/ratings";
import { isDoneProject } from "../tasks/tasks";
import { sampleUser } from "./account";
import { advance, checkRepeat, newApplication } from "./application-steps";
import { asItStands, storedTask } from "./tasks";
import { saveWorkflow, storedApplication, workflow } from "./workflow";

/** The worker's sign-ups without a server: he acts by the server's rules, and the page's host decides. */
export const applicationAnswers = {
  "POST /tasks/:id/applications": signUp,
  "GET /applications/mine": listApplications,
  "GET /applications/:id": ({
    id,
  }: SimulatedRequest<typeof ReadOwnApplication>): Reply<typeof ReadOwnApplication> => ({
    application: asRated(storedApplication(id)),
    submission: sentFor(storedApplication(id)),
  }),
  "POST /applications/:id/submissions": submitProof,
  "POST /applications/:id/cancel": cancel,
  "POST /applications/:id/review": ratePublisher,
};

const RATINGS_KEY = "korvel_application_ratings_v1";

function listApplications({ query }: SimulatedRequest): Reply<typeof ListOwnApplications> {
  const status = query.getAll("status") as ApplicationStatus[];
  return listedSignUps(workflow().applications.map(asRated), { status });
}

/**
 * Makes a copy, so the rating does not end up in the stored sign-up; `null` stands for not rated.
 */
const asRated = (application: ServerApplication) => ({
  ...application,
  rating: starsOf(application.id) ?? null,
});

function signUp({ id }: SimulatedRequest<typeof SignUp>): Reply<typeof SignUp> {
  const task = asItStands(storedTask(id));
  const { applications } = workflow();
  const earlier = applications.filter(({ taskId }) => taskId === id);
  const open = earlier.find(isOpen);
  // Signing up again while a sign-up is open returns that one instead of making a second. It also
  // ensures what `checkRepeat` expects: none of the earlier ones is open.
  if (open) return { application: open };
  if (isDoneProject(task)) throw refusal("已完成过同类任务");
  checkRepeat(task, earlier);
  const application = newApplication(task, new Date());
  // A new sign-up starts at 1, so after two approved ones for the same task this is occurrence 3.
  application.occurrence += earlier.filter(({ status }) => status === "approved").length;
  // Puts the newest first, in the workflow's own array, which is then saved.
  applications.unshift(application);
  saveWorkflow();
  return { application };
}

function submitProof({ id, body }: SimulatedRequest<typeof SubmitProof>): Reply<typeof SubmitProof> {
  const application = storedApplication(id);
  // Moves the status on before the values are attached; when it refuses, the earlier payload
  // stays.
  if (!advance(application, "submit")) throw refusal("当前记录不能提交");
  const steps = askedSteps(application.taskSnapshot);
  const stepValues = body.stepValues.map(({ stepNumber, value }) => {
    // Step numbers count from 1, so step 1 is `steps[0]`. A number without a step is treated as
    // plain information.
    const isPhone = steps[stepNumber - 1]?.type === "phone";
    const type = isPhone ? ("phone" as const) : ("info" as const);
    // A phone number is masked before it is stored, so the full one cannot be shown later.
    return { stepNumber, type, label: "", value: isPhone ? maskAccount(value) : value };
  });
  application.payload = { note: body.note, stepValues, proofs: [] };
  saveWorkflow();
  return { application };
}

/** The device has no room for the pictures, so that later a card stands for each. */
function sentFor(application: ServerApplication): Reply<typeof ReadOwnApplication>["submission"] {
  const { revision, payload, taskSnapshot } = application;
  // Nothing was submitted yet.
  if (revision === 0) return null;
  const { note = "", stepValues = [] } = payload ?? {};
  const pictured = askedSteps(taskSnapshot).filter(({ type }) => type === "screenshot");
  // One picture for each step that asks for a screenshot, whatever was uploaded. The file ids are
  // new on each read and cannot serve to recognise a picture.
  const proofs = pictured.map((_step, position) => ({
    fileId: newId<"file">(),
    url: proofAddress({ ...application, memberName: sampleUser.displayName }, "已提交", position),
  }));
  return { note, stepValues, proofs };
}

function cancel({ id }: SimulatedRequest<typeof CancelApplication>) {
  // `advance` has already changed the record when this passes, so only saving is left.
  if (!advance(storedApplication(id), "cancel")) throw refusal("当前记录不能取消");
  saveWorkflow();
}

export function showKeptRatings() {
  // Reads back the object that `ratePublisher` wrote, or `null` when there is none.
  setApplicationRatings(readStoredJson(RATINGS_KEY));
}

function ratePublisher({ id, body }: SimulatedRequest<typeof RatePublisher>) {
  rememberOwnRating(storedApplication(id), body.rating, body.tags);
  // Keyed by sign-up, so a later entry for the same one replaces the earlier. The whole set is
  // written each time, not just the new rating.
  const ratings = Object.fromEntries(getApplicationRatings().map((rating) => [rating.applicationId, rating]));
  store(RATINGS_KEY, JSON.stringify(ratings));
  // The page's host is told after storing, and gets just the rating of this sign-up.
  tellHost("korvel:task-rated", ratings[id], window.korvelOnRatingSubmitted);
}
