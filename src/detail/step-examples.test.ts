// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { ServerApplication } from "../../contract/applications";
import type { ServerTask } from "../../contract/tasks";
import { ownApplications } from "../tasks/applications";
import { rememberTasks } from "../tasks/tasks";
import { exampleAddress, getTaskExampleImageConfig, setTaskExampleImages } from "./step-examples";

// A QR address that arrives too early is dropped, so the host must supply it a second time.
test("the address of a QR code is never kept before the sign-up", () => {
  const task = { id: "t-2", repeatMode: "once" } as ServerTask;
  // `t-1` goes first so that `t-2` gets index 1, which the items below use as their `taskIndex`.
  rememberTasks([{ ...task, id: "t-1" } as ServerTask, task]);
  const supply = () =>
    setTaskExampleImages([
      { taskIndex: 1, stepNo: 2, type: " QRcode ", originalUrl: "https://host.example/qr.png" },
      { taskIndex: "1", stepNo: 3, contentType: "image", imageUrl: "https://host.example/3.png" },
      { taskIndex: 1, stepNo: 4, contentType: "image" },
      { taskIndex: 7, stepNo: 1, imageUrl: "https://host.example/7.png" },
    ]);

  // Steps 2 and 3 count: the QR step is kept with an empty address. Step 4 has neither an address
  // nor a QR type, and index 7 finds no task.
  expect(supply()).toBe(2);
  expect(exampleAddress("t-2", 3)).toBe("https://host.example/3.png");
  expect(getTaskExampleImageConfig(1, 2)).toMatchObject({ authorized: false, hasOriginalImage: false });

  const taskSnapshot = { bountyName: "" };
  const items = [{ id: "a", taskId: "t-2", status: "doing", taskSnapshot } as ServerApplication];
  ownApplications.set({ items, paidCount: 0 });
  // The sign-up alone brings nothing back, because the address was not stored.
  expect(exampleAddress("t-2", 2)).toBe("");
  supply();
  expect(exampleAddress("t-2", 2)).toBe("https://host.example/qr.png");
});
