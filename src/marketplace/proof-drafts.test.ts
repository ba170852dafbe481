/*
 * Checks the message that tells a worker what a proof still lacks before it can be submitted. The
 * cases fill in the same four steps further and further until no gap is left.
 */
import { expect, test } from "vitest";
import type { StepDetail } from "../../contract/tasks";
import { proofGap } from "./proof-drafts";

const step = (type: StepDetail["type"], instruction = "") => ({ type, instruction });
const steps = [step("url"), step("screenshot"), step("info", "注册邮箱"), step("phone")];

// Steps count from 1, and the first gap alone is named: an empty draft lacks steps 2, 3 and 4 but
// hears of 2. The url step asks for nothing. The refused phone numbers begin with 12, have ten
// digits, or reach 11 characters through a space.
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
    expect(proofGap(steps, { pictures: new Set(draft.pictures), values: new Map(draft.values) })).toBe(
      draft.gap,
    );
  },
);
