import type { StepDetail } from "../contract/tasks";

/** The steps as plain texts, for those who read no `stepDetails`. */
export function plainTexts(stepDetails: Pick<StepDetail, "type" | "instruction" | "proof">[]) {
  const proofSteps = stepDetails.filter(({ type }) => type === "screenshot" || type === "info");
  return {
    steps: stepDetails.map(({ instruction, proof }) => instruction || proof).filter(Boolean),
    proofRequirements: proofSteps.map(({ instruction }) => instruction).filter(Boolean),
  };
}
