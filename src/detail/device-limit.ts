import type { Device, TaskSnapshot } from "../../contract/tasks";
import { redraw } from "../shell/redraw";
import { taskAt } from "../tasks/tasks";

const labels: Record<Device, string> = { all: "", android: "安卓", ios: "苹果" };

/** What a host page has set for tasks that their publisher leaves open to all devices. */
const setByHost = new Map<string, Device>();

/** The only devices that a task may be done on; "" when any will do. */
export function deviceLabel({ id, device }: Pick<TaskSnapshot, "id" | "device">): string {
  const called = deviceCalled(device);
  return labels[called === "all" ? (setByHost.get(id) ?? "all") : called];
}

/** For a host page: devices by the task's index, as a list or a record. */
export function setTaskDeviceSettings(devices: unknown) {
  if (typeof devices !== "object" || devices === null) return;
  for (const [index, device] of Object.entries(devices)) {
    const task = taskAt(index);
    if (task) setByHost.set(task.id, deviceCalled(device));
  }
  redraw();
}

function deviceCalled(name: unknown): Device {
  const text = String(name).trim().toLowerCase();
  if (["android", "安卓"].includes(text)) return "android";
  return ["ios", "apple", "iphone", "苹果"].includes(text) ? "ios" : "all";
}
