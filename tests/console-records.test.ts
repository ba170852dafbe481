/*
 * Four browser journeys change the console's lasting records: products, benefits, contents,
 * settings, stock, memberships and support tickets, and read the books and the health page. Their
 * common pattern is a form filled in the page, a change made meanwhile through the API with an
 * expected version, and a save that must be refused until the newer state has been shown. The
 * helper for sending fills just the fields it is given, so later sends rely on what earlier ones
 * left in the form. Results are then read back in the page, through a member's API or in the audit
 * log.
 */
import { expect } from "@playwright/test";
import { body, drawer, expectInAudit, fill, filter, openConsole, send } from "./helpers/console-steps";
import { press, test } from "./helpers/journey";
import { expectUsable } from "./helpers/usable";

test("a planned price stays planned through a later save; a tier, a text and a setting reach the app", async ({
  newMember,
  openApp,
}) => {
  const [administrator, colleague, member] = await Promise.all([
    newMember({ role: "admin" }),
    newMember({ role: "admin" }),
    newMember(),
  ]);
  const page = await openApp(administrator);
  await openConsole(page, "商品套餐");
  await press(page, "＋ 新增商品套餐");
  const creator = page.locator("[data-admin-product-create]");
  const pack = {
    id: "refresh-999",
    name: "刷新包999次",
    priceYuan: "219.9",
    quantity: "999",
    sortOrder: "99",
  };
  // An array is valid JSON but not an object, so it is refused. The next send passes the metadata
  // alone and can succeed only because the refusal left the other fields filled.
  await send(creator, { ...pack, metadata: "[]" }, "扩展配置必须是 JSON 对象");
  await send(creator, { metadata: "" }, "商品套餐已创建");
  const editor = page.locator('[data-product-id="refresh-999"]');
  // A price for 2099 becomes version 2 without coming into force. The later save must not bring it
  // forward by accident.
  await send(editor, { priceYuan: "300", effectiveAt: "2099-01-01T09:30" }, "商品配置新版本已保存");
  await expect(editor).toHaveAttribute("data-version", "2");
  await editor.getByLabel("允许新购买").uncheck();
  const change = page.waitForEvent("dialog");
  await send(editor, { sortOrder: "98" });
  // The question compares with what is in force now, version 1 at 219.90, and not with the planned
  // version 2. It also says that the earlier 2099 plan is replaced by this save.
  expect((await change).message()).toMatch(
    /生效时间：2099.*\n与现行相比：价格 ¥219.90 → ¥300.00，允许新购买 是 → 否\n原定 2099.*由本次修改取代/,
  );
  // Three versions exist, yet version 1 is still the one in force, so the product stays on sale
  // although the planned one forbids new purchases. Only one future version is left.
  await expect(editor.locator("..")).toContainText(
    /最新 v3.*销售中.*当前生效 v1 · 立即生效 · ¥219.90未来版本1个/s,
  );
  // What a member is charged is still 21,990 cents.
  expect((await member.get("/products")).items).toContainEqual(
    expect.objectContaining({ id: "refresh-999", priceCents: 21_990 }),
  );
  await expectUsable(page, "商品套餐");
  // The entry for version 2 shows the stored prices in cents: 21990 before, 30000 after.
  await press(page, /^商品 · refresh-999.*v2 ›/);
  await expect(drawer(page)).toContainText(/修改前.*21990.*修改后.*30000/s);
  await press(page, "关闭详情");

  await press(page, "会员权益");
  await send(
    page.locator('[data-plan-id="halfyear"]'),
    { dailyFreeRefreshCount: "77" },
    "会员权益新版本已保存",
  );
  await expect(body(page)).toContainText("halfyear · 权益最新 v2");
  await expectUsable(page, "会员权益");

  await press(page, "内容与公告");
  // The form that creates an entry is the one without an id; those of existing entries carry one.
  const writer = page.locator("[data-phase6-admin-content-form]:not([data-id])");
  await writer.getByLabel("发布（未来时间则定时发布）").check();
  await writer.getByLabel("正文").fill("今晚");
  // A refresh and a change of tab draw the view anew. The half-written announcement and its ticked
  // box must survive both.
  for (const entry of ["刷新数据", "会员权益", "内容与公告"]) await press(page, entry);
  await expect(writer.getByLabel("正文")).toHaveValue("今晚");
  await expect(writer.getByLabel("发布（未来时间则定时发布）")).toBeChecked();
  const publication = page.waitForEvent("dialog");
  // A publication time in the past does not schedule anything, and the question has to say that
  // the text goes public at once.
  const time = { scheduledPublishAt: "2020-01-01T00:00" };
  await send(
    writer,
    { slug: "night-work", title: "夜间维护", content: "今晚维护", sortOrder: "9000", ...time },
    "内容已创建",
  );
  expect((await publication).message()).toContain("将立即公开");
  await expect(writer.getByLabel("标题")).toHaveValue("");
  await send(filter(page), { q: "night-work" });
  await expect(body(page)).toContainText("共 1 条");
  await press(page, "编辑");
  await expectUsable(page, "内容与公告");
  // A colleague's save is not undone by what is typed: it is shown, and the words are offered.
  const text = page.locator("[data-phase6-content-editor] form");
  // The colleague saves version 2 while the administrator's form still stands on version 1.
  // Sending the whole item back with a new title makes the title the one difference.
  const [item] = (await colleague.get("/admin/content?q=night-work")).items;
  await colleague.patch(`/admin/content/${item.id}`, { ...item, title: "今晚维护", expectedVersion: 1 });
  await send(text, { title: "夜间维护改期" }, /请核对最新版本后重新保存/);
  await expect(text.getByLabel("标题")).toHaveValue("今晚维护");
  const save = page.waitForEvent("dialog");
  // Only the order is changed. The exact wording of the question shows that the title typed before
  // the refusal has not slipped back in: it lists 9000 → 9001 and nothing else.
  await send(text, { sortOrder: "9001" }, "内容新版本已保存");
  expect((await save).message()).toBe("确认保存“今晚维护”吗？\n\n排序：9000 → 9001");
  await expect(text).toHaveAttribute("data-version", "3");
  // The refused words come back on request, and are then saved over the version that has been
  // seen.
  await press(page, "填入之前的文字");
  await send(text, {}, "内容新版本已保存");
  await press(page, "版本");
  // The last snapshot is the oldest. The closing quote and comma in the expected text tell the
  // first title from the later one that begins with the same characters.
  await drawer(page).getByText("快照").last().click();
  await expect(drawer(page)).toContainText('"title": "夜间维护",');
  await press(page, "关闭详情");
  expect((await member.get("/content?type=announcement&slug=night-work")).items).toMatchObject([
    { title: "夜间维护改期" },
  ]);

  await press(page, "系统配置");
  const settings = page.locator("[data-phase7-config-form]");
  // A reason alone is no change, so no version may come of it. The reason stays in the form and
  // serves for the next send.
  await send(settings, { reason: "更名" }, "当前表单没有配置变化，不会创建空版本");
  await send(settings, { supportLabel: "榕帆小助手" }, "系统配置新版本已创建并立即生效");
  await expect(body(page)).toContainText("榕帆客服 → 榕帆小助手");
  await expect(settings.getByLabel("修改原因")).toHaveValue("");
  await expectUsable(page, "系统配置");

  // The newest entry comes first. Two content updates are listed, for the order and for the
  // restored words; the title saved in between was the colleague's. The two product updates are
  // versions 2 and 3.
  await expectInAudit(page, administrator, [
    "system_config-update",
    "content-update",
    "content-update",
    "content-create",
    "membership_benefit-update",
    "product-update",
    "product-update",
    "product-create",
  ]);
  await expectUsable(page, "操作审计");
  await send(filter(page), { actorId: "abc" });
  await expect(body(page)).toContainText("暂无匹配审计记录");

  await press(page, "关闭管理中心");
  await press(page, /查看权益/);
  await press(page, /^半年会员/);
  // The count of 77 set under the half-year plan is what the app now offers to buyers.
  await expect(page.getByText(/77/).first()).toBeVisible();
});

test("a price comes into force only as it was asked about: not half-typed, by the wheel or over a newer one", async ({
  newMember,
  openApp,
}) => {
  const [administrator, colleague] = await Promise.all([
    newMember({ role: "admin" }),
    newMember({ role: "admin" }),
  ]);
  const pack = {
    name: "刷新包88次",
    quantity: 88,
    durationDays: null,
    sortOrder: 88,
    enabled: true,
    metadata: {},
  };
  // A product is sent whole at each save, so the price is the one part that varies between the
  // calls.
  const price = (priceCents: number) => ({ ...pack, priceCents });
  await colleague.post("/admin/products", { id: "refresh-88", type: "refresh_pack", ...price(88_00) });
  const page = await openApp(administrator);
  await openConsole(page, "商品套餐");
  const editor = page.locator('[data-product-id="refresh-88"]');
  const field = editor.getByLabel("价格（元）");

  // An 8 on the way to some other number must not survive a change of tab. Unlike the
  // announcement's draft above, a price falls back to the saved 88.00, since 8 would itself be a
  // valid price.
  await field.fill("8");
  for (const entry of ["会员权益", "商品套餐"]) await press(page, entry);
  await expect(field).toHaveValue("88.00");
  // A focused number field under the pointer can change its value when the wheel turns. The save
  // of the name that follows would then carry a price nobody typed.
  await field.hover();
  await field.focus();
  await page.mouse.wheel(0, 100);
  await send(editor, { name: "刷新包八八次" }, "商品配置新版本已保存");
  await expect(editor).toHaveAttribute("data-version", "2");
  await expect(field).toHaveValue("88.00");
  // The refusal of an empty save keeps the version at 2, which the colleague's change below relies
  // on.
  await send(editor, {}, "没有改动，未保存");

  // A past date is refused here; a price meant for now needs an empty time.
  await send(editor, { priceYuan: "80", effectiveAt: "2020-01-01T00:00" }, /立即生效请留空/);

  await colleague.patch("/admin/products/refresh-88", { ...price(90_00), expectedVersion: 2 });
  const question = page.waitForEvent("dialog");
  // The administrator was asked about 88.00 → 80, but by then the price is 90.00. The save is
  // refused and the field shows the newer price, so that the next question starts from the right
  // figure.
  await send(editor, { priceYuan: "80", effectiveAt: "" }, /请核对最新版本后重新保存/);
  expect((await question).message()).toContain("价格（元）：88.00 → 80");
  await expect(field).toHaveValue("90.00");
});

test("stock and membership are corrected, and a reply survives the user's message", async ({
  newMember,
  openApp,
}) => {
  const [administrator, member] = await Promise.all([newMember({ role: "admin" }), newMember()]);
  const { publicId } = member.session.user;
  const page = await openApp(administrator);
  await openConsole(page, "推广库存");
  await filter(page).locator("select").selectOption("刷新包");
  await send(filter(page), { q: publicId });
  await expect(body(page)).toContainText("1 条 · 第 1 页");
  const form = drawer(page).locator("form");
  await press(page, "调整");
  // The member has no stock yet, so taking 6 away would end below zero.
  await send(form, { delta: "-6", reason: "活动补发" }, "扣减后库存不得小于0");
  await expectUsable(page, "调整推广库存");
  // A colleague was quicker: the second press counts from what he has left.
  const { id: userId } = member.session.user;
  const colleagues = { userId, type: "refresh", delta: 1, expectedQuantity: 0, reason: "活动补发" };
  // This raises the stock from 0 to 1 while the open form still counts from 0.
  await administrator.post("/admin/inventory/adjustments", colleagues);
  await send(form, { delta: "4" }, "库存已变为 1，请核对后重新调整");
  await expect(form.locator('[name="quantity"]')).toHaveValue("1");
  // The second press sends the 4 that stayed in the form, now on top of 1, which gives the 5
  // expected in the table and the history.
  await send(form, {}, "推广库存已按真实数量调整");
  await expect(page.locator("tbody b")).toHaveText("5");
  await press(page, "历史");
  await expect(drawer(page)).toContainText("1 → 5 · 活动补发");
  await press(page, "关闭详情");

  // The way there also stands below a failure.
  await page.route("**/admin/membership-benefits", (route) => route.abort(), { times: 1 });
  await press(page, "会员权益");
  await expect(body(page).getByRole("alert")).toContainText("会员权益读取失败");
  await press(page, "进入会员实例");
  await send(filter(page), { q: publicId });
  await expect(body(page)).toContainText("1 条 · 第 1 页");
  await press(page, "调整");
  // The next choice hides this field: its invalid value must not keep the form from being sent.
  await fill(form, { days: "0" });
  await form.getByLabel("调整动作").selectOption("纠正档位");
  await expectUsable(page, "调整会员实例");
  const expiry = { action: "set_plan", planId: "yearly", expiresAt: "2098-01-01T00:00:00.000Z" };
  const change = { ...expiry, reason: "活动补发", expectedRevision: 0 };
  // This takes the membership from revision 0 to 1. The form opened earlier expects 0, is refused
  // once, shows the state it now finds, and its next send makes revision 2.
  await administrator.post(`/admin/memberships/${userId}/adjustments`, change);
  const wish = { expiresAt: "2099-01-01T00:00", reason: "补偿会员" };
  await send(form, wish, "会员状态已变化，请核对后重新调整");
  await expect(form.locator('[name="membership"]')).toHaveValue(/^yearly · 至 2098/);
  await send(form, {}, "会员实例已按真实修订号调整");
  await expect(page.locator("tbody")).toContainText(/active.*yearly.*r2/s);
  // Seen from the member's side: the corrected plan and the 5 refreshes are there, and no time at
  // the top was granted along the way.
  expect(await member.get("/commerce/mine")).toMatchObject({
    membership: { planId: "yearly" },
    inventory: expect.arrayContaining([{ type: "refresh", quantity: 5 }]),
    topSeconds: 0,
  });

  const question = {
    category: "other",
    subject: "会员没有到账",
    message: "请帮我查一下会员",
    attachments: [],
  };
  const { ticket } = await member.post("/support/tickets", { ...question, clientRequestId: "first" });
  await press(page, "消息 / 客服");
  await press(page, new RegExp(`^会员没有到账.*${publicId}`));
  const reply = page.locator("[data-phase6-admin-support-message]");
  // The reply is typed but not sent. It must outlast closing the drawer and refreshing the list.
  await fill(reply, { message: "已为你补上" });
  await press(page, "关闭详情");
  await press(page, "刷新数据");
  await press(page, new RegExp(`^会员没有到账.*${publicId}`));
  await expect(reply.locator("textarea")).toHaveValue("已为你补上");
  const more = {
    message: "还在等",
    attachments: [],
    clientRequestId: "second",
    expectedVersion: ticket.version,
  };
  // The user writes again while the reply is being composed, so the ticket has moved past the
  // version the drawer shows.
  await member.post(`/support/tickets/${ticket.id}/messages`, more);
  const status = page.locator("[data-phase6-admin-support-status]");
  await status.getByLabel("优先级").selectOption("紧急");
  const assignment = page.locator("[data-phase6-admin-support-assign]");
  const assigneeId = administrator.session.user.publicId;
  await fill(assignment, { assigneeId });
  // No toast is expected, because this press must bring up the user's new message in place of
  // sending an answer that ignores it. The unsaved priority and assignee in the neighbouring forms
  // have to stay as they are.
  await send(reply, {});
  await expect(drawer(page)).toContainText("还在等");
  await expect(status.getByLabel("优先级")).toHaveValue("urgent");
  await expectUsable(page, "客服工单");
  const note = reply.getByRole("checkbox");
  await note.check();
  // Enter in a checkbox can submit the form around it. The text beside the button tells who will
  // read the words: administrators alone while the box is ticked, the named user once it is not.
  await note.press("Enter");
  await expect(reply).toContainText("仅管理员可见发送");
  await note.uncheck();
  await note.press("Escape");
  await expect(reply).toContainText(new RegExp(`将发给 ${member.session.user.displayName} .+，不能撤回发送`));
  await send(reply, {}, "客服回复已发送并通知用户");
  await expect(reply.locator("textarea")).toHaveValue("");
  // Exactly three messages: the question, the user's addition and one reply. Neither the refused
  // press nor the keys above have sent anything, and answering has set the ticket in progress.
  expect(await member.get(`/support/tickets/${ticket.id}`)).toMatchObject({
    ticket: { status: "in_progress" },
    messages: [{}, {}, { content: "已为你补上" }],
  });
  await expect(drawer(page)).toContainText("客服回复已为你补上");
  // Just the reason is filled in here; the assignee is the one typed before the reply was sent.
  await send(assignment, { reason: "我来跟进" }, "客服指派已保存");
  await expect(drawer(page)).toContainText(`指派给 ${administrator.session.user.displayName}`);
  await status.getByLabel("工单状态").selectOption("已解决");
  await send(status, { reason: "已补发" }, "解决工单必须填写解决方案");
  await send(status, { resolution: "会员已补上" }, "客服工单状态已更新");
  await press(page, "关闭详情");

  await press(page, "操作审计");
  await send(filter(page), { actorId: administrator.session.user.publicId });
  // The newest entry comes first, and the texts need only appear in this order, with other entries
  // allowed between them.
  await expect(page.locator(".kvl-admin-audit-row b")).toContainText([
    /^support_ticket/,
    "set_plan",
    "inventory-adjust",
  ]);
});

test("the books keep their filters through tabs and failures, and health waits out a refusal", async ({
  newMember,
  openApp,
}) => {
  const page = await openApp(await newMember({ role: "admin" }));
  await openConsole(page, "资金与提现");
  await press(page, "下一页");
  await expect(body(page)).toContainText("第 2 页");
  await expectUsable(page, "财务总账");
  await send(filter(page), { kind: "提现到账" });
  await expect(body(page).locator("tbody")).toContainText("withdrawal_paid");
  await expect(body(page).locator("tbody")).not.toContainText("withdrawal_freeze");
  await send(filter(page), { kind: "" });
  await body(page).getByText("详情").first().click();
  await expect(drawer(page)).toContainText("微元计算");
  await press(page, "关闭详情");

  await press(page, "商品订单");
  // The product type is chosen but belongs to this tab alone: the request of the next tab must not
  // contain it.
  await filter(page).getByLabel("全部商品类型").selectOption("membership");
  // The summary fails while a date filter is being applied. The date has to reach the next tab
  // nevertheless.
  await page.route("**/finance/summary*", (route) => route.abort(), { times: 1 });
  await send(filter(page), { from: "2025-03-01" });
  await expect(body(page).getByRole("alert")).toBeVisible();
  const asked = page.waitForRequest("**/payment-orders*");
  await press(page, "支付订单");
  // 1 March at midnight in UTC+8 is 16:00 UTC on 28 February. The offset starts from 0 again.
  expect(new URL((await asked).url()).search).toBe("?limit=20&offset=0&from=2025-02-28T16%3A00%3A00.000Z");
  await press(page, "平台收入");
  await expect(page.locator("tbody b").first()).toHaveText(/^-?¥\d+\.\d{6}$/);
  await press(page, "只读对账");
  await expect(page.getByText("本项对账一致。")).toHaveCount(2);

  // A server that says less, or something else, is shown all the same.
  const json = { current: {}, items: null, database: { migrations: { current: "true" } } };
  await page.route("**/admin/system/**", (route) => route.fulfill({ json }), { times: 3 });
  await press(page, "系统配置");
  await expect(body(page)).toContainText(/当前版本v0.*暂无系统配置审计记录/s);
  await press(page, "运行状态");
  await expect(body(page)).toContainText(/待升级.*无记录/s);

  const refusal = {
    status: 429,
    headers: { "Retry-After": "30" },
    json: { error: { code: "RATE_LIMITED" } },
  };
  await press(page, "刷新状态");
  await expect(body(page)).toContainText(/已就绪.*上限 1200/s);
  await expectUsable(page, "运行状态");
  // The clock is taken over before the refusal, so that the 30 seconds of waiting can be skipped.
  await page.clock.install();
  await page.route("**/system/health", (route) => route.fulfill(refusal), { times: 1 });
  await press(page, "刷新状态");
  // A press during the wait leads to a disabled button that counts down. After 30,000 ms the same
  // button reads the state again, and the refusal, set for one request, no longer applies.
  await press(page, "重新读取");
  await expect(page.getByRole("button", { name: "30 秒后可重试" })).toBeDisabled();
  await page.clock.fastForward(30_000);
  await press(page, "重新读取");
  await expect(body(page)).toContainText("请求追踪");
});
