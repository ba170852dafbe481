/*
 * Holds nicknameFault to both sides: names it must refuse and lookalikes it must let through.
 */
import { expect, test } from "vitest";
import { nicknameFault } from "./nicknames";

test("nobody goes by a name that speaks as the platform", () => {
  const names =
    "安全中心 审核中心 风控中心 结算中心 退款中心 安全管理中心 審核員小李 审·核·员 仲裁专员 提现专员 工作人员 人工服务 官方小助手 审核小组 结算通知 安全提醒 Admin ＡＤＭＩＮ_01 Official System Аdmin Οfficial";
  // The filter keeps the names that slipped through, so a failure lists them.
  expect(names.split(" ").filter((name) => !nicknameFault(name))).toEqual([]);
});

test("surnames, trades and boasts are no such names", () => {
  const names =
    "官小明 上官方圆 李系统工程 安全员老张 服务员小美 审核快的老王 日结算 健身中心 财务自由 badminton Дима 榕帆用户_5821";
  expect(names.split(" ").filter(nicknameFault)).toEqual([]);
});
