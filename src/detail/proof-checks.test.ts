/*
 * Checks which gap is named first as a proof fills up, for tasks with typed steps and for those
 * with plain ones.
 */
import { expect, test } from "vitest";
import type { TaskCategory } from "../../contract/common";
import type { StepDetail } from "../../contract/tasks";
import { proofGap } from "./proof-checks";

const step = (type: StepDetail["type"], instruction = "") => ({ type, instruction });
const unwritten = { category: "其他" as TaskCategory, steps: [], proofRequirements: [], stepDetails: [] };
/**
 * Steps 1 to 4 in this order. The link in step 1 asks nothing of the worker, so the first gap is
 * at step 2.
 */
const stepDetails = [step("url"), step("screenshot"), step("info", "注册邮箱"), step("phone")].map(
  (typed) => ({
    ...typed,
    proof: "",
    asset: "",
  }),
);

// Each gap that is filled moves the message to the next step. The three bad numbers fail for
// different reasons: 2 as the second digit, ten digits only, and a space inside, which trimming
// leaves in place.
test.each([
  { pictures: [], values: [], gap: "第2步需要上传完成截图，请上传后再提交" },
  { pictures: [2], values: [[3, "  "]], gap: "第3步需要填写注册邮箱，请填写后再提交" },
  { pictures: [2], values: [[3, "a@b.cn"]], gap: "第4步需要填写正确的11位手机号" },
  {
    pictures: [2],
    values: [
      [3, "a@b.cn"],
      [4, "12800138000"],
    ],
    gap: "第4步需要填写正确的11位手机号",
  },
  {
    pictures: [2],
    values: [
      [3, "a@b.cn"],
      [4, "1380013800"],
    ],
    gap: "第4步需要填写正确的11位手机号",
  },
  {
    pictures: [2],
    values: [
      [3, "a@b.cn"],
      [4, "138 0013800"],
    ],
    gap: "第4步需要填写正确的11位手机号",
  },
  {
    pictures: [2],
    values: [
      [3, "a@b.cn"],
      [4, "13800138000"],
    ],
    gap: null,
  },
] as { pictures: number[]; values: [number, string][]; gap: string | null }[])(
  "$values lacks: $gap",
  (draft) => {
    const task = { ...unwritten, stepDetails };
    const gap = proofGap(task, { pictures: new Set(draft.pictures), values: new Map(draft.values) });
    expect(gap?.message ?? null).toBe(draft.gap);
  },
);

test.each<[TaskCategory, string[], number[], string, string | null]>([
  ["其他", ["打开"], [], "", null],
  ["其他", ["打开", "完成"], [1], "", "第2步骤需要上传图片，请上传后再提交任务"],
  // Without steps of its own, a task has the four of its category.
  ["简单帮忙", [], [2, 3], "", "第4步骤需要上传图片，请上传后再提交任务"],
  ["简单帮忙", [], [2, 3, 4], "", null],
  ["认证绑卡", ["打开", "认证", "绑卡"], [2, 3], " ", "第4步骤需要填写提交信息，请填写后再提交任务"],
  ["认证绑卡", ["打开", "认证", "绑卡"], [2, 3], "尾号 0412", null],
])(
  "%s with the plain steps %j, pictures of %j and the text %j lacks: %s",
  (category, steps, pictures, info, gap) => {
    // The text goes to the step after the written ones: three steps put it at step 4, where 认证绑卡
    // asks for it. A lone blank there still counts as missing.
    const values = new Map([[steps.length + 1, info]]);
    const found = proofGap({ ...unwritten, category, steps }, { pictures: new Set(pictures), values });
    expect(found?.message ?? null).toBe(gap);
  },
);
