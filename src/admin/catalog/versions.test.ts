// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { localMinute } from "../frame/exact-texts";
import { wishedTime } from "./versions";

test("a time that has passed is no wish, unless it is that of a plan whose editor stood open", () => {
  const planned = { effectiveAt: "2020-01-01T01:30:27.123Z" };
  const versions = { latest: planned, scheduled: [planned] };
  expect(wishedTime(localMinute(planned.effectiveAt), versions)).toEqual(planned);
  expect(() => wishedTime("2020-01-02T00:00", versions)).toThrow("立即生效请留空");
  expect(wishedTime("", versions)).toEqual({});
});
