// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { localMinute } from "../frame/exact-texts";
import { planLines, wishedTime } from "./versions";

// The field shows minutes alone, so the plan's 27.123 seconds are lost in it. An unchanged field
// has to give back the plan's exact time, although it lies in the past; another past time is
// refused, and an empty field wishes for none.
test("a time that has passed is no wish, unless it is that of a plan whose editor stood open", () => {
  const planned = { effectiveAt: "2020-01-01T01:30:27.123Z" };
  const versions = { latest: planned, scheduled: [planned] };
  expect(wishedTime(localMinute(planned.effectiveAt), versions)).toEqual(planned);
  expect(() => wishedTime("2020-01-02T00:00", versions)).toThrow("立即生效请留空");
  expect(wishedTime("", versions)).toEqual({});
});

// The new version equals the plan at 88, while 50 is in force. With the plan ahead in 2099 the
// price is named as 50 → 88; once its time has passed, the plan itself is in force and no
// difference is left.
test("whoever saves over a plan hears how his terms differ from those in force, be it the plan itself by now", () => {
  const termsOf = ({ cents }: { cents: number }) => ({ 价格: cents, 数量: 1 });
  const question = (effectiveAt: string) => {
    const planned = { cents: 88, effectiveAt };
    const versions = { latest: planned, current: { cents: 50, effectiveAt: null }, scheduled: [planned] };
    return planLines({ cents: 88 }, versions, termsOf).join("\n");
  };
  expect(question("2099-01-01T00:00:00.000Z")).toMatch(/生效时间：立即\n与现行相比：价格 50 → 88\n原定/);
  expect(question("2020-01-01T00:00:00.000Z")).not.toContain("与现行相比");
});
