/*
 * Plays a worker and a publisher through orders, a dispute, chats, reports, support tickets and
 * withdrawals, so that a test can look for what they leave behind. `introduce` gives each person
 * recognizable data, and `says` records the texts that they write. `twoLives` runs the steps in an
 * order that matters, since later ones need the ids, versions and moved clock of earlier ones.
 * Almost everything goes through `write`, which stops the test at the first reply other than 200.
 */
import assert from "node:assert";
import { randomUUID } from "node:crypto";
import { eq } from "drizzle-orm";
import type { FilePurpose } from "../../contract/files";
import { addHours } from "../../rules/deadlines";
import { maskAccount } from "../../rules/masks";
import { clock, setClock } from "../base/clock";
import { only } from "../database/connection";
import { discoverPosts, tasks, users } from "../database/schema";
import { fund } from "./money";
import { workerOn } from "./orders";
import { bytesOf, jpegAddress, upload } from "./pictures";
import type { TestServer, TestUser } from "./server";

/** A write that has to succeed */
export async function write(
  user: TestUser,
  method: "POST" | "PUT" | "PATCH",
  path: string,
  body: object = {},
) {
  // One fresh key goes out under both names, so two calls with equal bodies still count as two
  // requests. A key in `body` takes precedence.
  const key = randomUUID();
  const reply = await user.ask(method, path, { idempotencyKey: key, clientRequestId: key, ...body });
  assert.equal(reply.statusCode, 200, `${path}: ${reply.body}`);
  return reply.json();
}

/**
 * Sends and confirms a picture, and gives its id in a list, the form in which the request bodies
 * below take their files.
 */
async function uploaded(user: TestUser, purpose: FilePurpose) {
  const { fileId, confirm } = await upload(user, purpose, "image/png", bytesOf("image/png"));
  await confirm();
  return [fileId];
}

/**
 * Counts on through the whole module, not per server. It is raised before use, so the first person
 * gets 0001, the name 昵称0001 and, as the letters are indexed from 0, 欧阳乙.
 */
let people = 0;

/** Gives a user a name, a picture and an identity that nobody else has. */
async function introduce({ db }: TestServer, user: TestUser) {
  const number = String(++people).padStart(4, "0");
  const [displayName, name] = [`昵称${number}`, `欧阳${"甲乙丙丁戊己庚辛壬癸"[people]}`];
  // Fourteen fixed digits and the four of the counter make an identity number of 18.
  const [idNumber, alipayAccount] = [`11010119900101${number}`, `someone-${number}@example.${number}`];
  await write(user, "PATCH", "/profile", { displayName, avatarUrl: jpegAddress });
  await write(user, "POST", "/profile/real-name", { name, idNumber, alipayAccount });
  // A `TestUser` does not carry its phone number, so it is read from the database.
  const phone = (await only(db.select().from(users).where(eq(users.id, user.id)))).phone ?? "";
  const secrets = [phone, name, idNumber, alipayAccount];
  // `says` adds to this same array, so whoever holds the person sees later texts too. Read it only
  // when the story is over.
  const words: string[] = [];
  return {
    ...user,
    /** What even a copy shows only masked */
    secrets,
    names: [displayName, maskAccount(phone), maskAccount(alipayAccount)],
    words,
    /** A text that nobody else has written */
    says(about: string) {
      // The counter's number is part of the text, so the same subject gives different texts for
      // the two people: 聊天的原话0001 and 聊天的原话0002.
      words.push(`${about}的原话${number}`);
      return `${about}的原话${number}`;
    },
  };
}

/** A worker and a publisher who have done with each other all that leaves a trace. Nothing is open in the end. */
export async function twoLives(server: TestServer) {
  const { db } = server;
  const staff = await server.newUser({ role: "admin" });
  const publisher = await introduce(server, await server.newUser());
  const task = await server.publish({ publisherId: publisher.id });
  const order = await workerOn(server, publisher, task.id);
  const worker = await introduce(server, order.worker);

  await order.signUp();
  // Each round has its own text and its own uploaded proof, so three rejected submissions can be
  // told apart.
  for (const round of [1, 2, 3]) {
    await order.submit({ note: worker.says(`提交${round}`), proofs: await uploaded(worker, "task_proof") });
    await order.reject();
  }
  const category = "审核结果有误";
  // The reason opens with the category, but only the part from `says` is recorded among the
  // worker's words.
  const appeal = { category, reason: `${category}：${worker.says("订单申诉")}`, evidence: [jpegAddress] };
  const { dispute } = await write(worker, "POST", `/applications/${(await order.own()).id}/disputes`, appeal);
  // Two rounds with both sides make four statements, the publisher speaking first in each round.
  for (const round of [1, 2]) {
    for (const side of [publisher, worker]) {
      const statement = { statement: side.says(`答辩${round}`), evidence: [jpegAddress] };
      await write(side, "POST", `/order-disputes/${dispute.id}/arguments`, statement);
    }
  }
  await write(staff, "POST", `/admin/appeals/${dispute.id}/review`, {
    decision: "approve",
    resolution: "申诉成立",
  });
  // The order is read again, because the decision on the appeal may have changed its status. Only
  // one that is still pending needs the publisher's approval.
  if ((await order.own()).status === "pending") await order.approve();
  // A task can be ended only a day after its last sign-up.
  setClock(addHours(clock.now(), 25));
  // The end is taken from the clock after it was moved, so the export reaches from 1970 up to the
  // test's present and includes the order above. It expires after 86,400 seconds, which is one
  // day.
  const forADay = { startAt: new Date(0), endAt: clock.now(), purpose: "对账", expiresInSeconds: 86_400 };
  const workbook = await write(publisher, "POST", `/publisher/tasks/${task.id}/application-exports`, forADay);

  const { conversation } = await write(worker, "POST", "/conversations", {
    taskId: task.id,
    peerId: publisher.id,
  });
  // The post goes straight into the table, as the comments below need only its id.
  const post = await only(
    db.insert(discoverPosts).values({ type: "task", taskId: task.id, title: "新任务" }).returning(),
  );
  for (const person of [worker, publisher]) {
    const chat = `/conversations/${conversation.id}/messages`;
    await write(person, "POST", chat, { type: "text", content: person.says("聊天") });
    await write(person, "POST", chat, { type: "image", content: jpegAddress });
    await write(person, "POST", `/discover/posts/${post.id}/comments`, { content: person.says("评论") });
    const evidence = await uploaded(person, "report_evidence");
    const report = { targetType: "conversation", targetId: conversation.id, category: "其他", evidence };
    await write(person, "POST", "/reports", { ...report, description: person.says("举报聊天") });
    const { ticket } = await write(person, "POST", "/support/tickets", {
      category: "other",
      subject: person.says("工单主题"),
      message: person.says("工单内容"),
      attachments: await uploaded(person, "support_attachment"),
    });
    // The greeting puts the person's display name into a text written by somebody else, which is
    // not among the person's own `words`.
    const answer = { message: `${person.names[0]}，您好`, internal: false, expectedVersion: ticket.version };
    await write(staff, "POST", `/admin/support/tickets/${ticket.id}/messages`, answer);
    const path = `/support/tickets/${ticket.id}`;
    // Reads the version anew for each write, because the answer from the staff or the closing may
    // have raised it since the ticket was opened.
    const asSeen = async () => ({ expectedVersion: (await person.read(path)).ticket.version });
    await write(person, "POST", `${path}/close`, await asSeen());
    await write(person, "POST", `${path}/rating`, {
      rating: 4,
      comment: person.says("工单评价"),
      ...(await asSeen()),
    });
  }

  // Read only now, as anything above may have changed the task's version since it was published.
  const { version } = await only(db.select().from(tasks).where(eq(tasks.id, task.id)));
  await write(publisher, "POST", `/publisher/tasks/${task.id}/end`, { expectedVersion: version });
  for (const person of [worker, publisher]) await payOut(server, staff, person);
  // The reason names the worker by public id although the publisher wrote it. It is returned on
  // its own, since it is in neither person's `words`.
  const reasonForBarring = `拉黑${worker.publicId}的原因`;
  await write(publisher, "PUT", `/blacklist/${worker.id}`, { reason: reasonForBarring });
  return { worker, publisher, staff, workbookId: workbook.export.id, reasonForBarring };
}

/**
 * Empties both wallets of a person down to less than one yuan. The binding is approved first, then
 * the money is added, and each withdrawal is marked as paid before the next begins.
 */
async function payOut(server: TestServer, staff: TestUser, person: TestUser) {
  const [{ id: bindingId }] = (await person.read("/profile/bindings")).items;
  await write(staff, "POST", `/admin/bindings/${bindingId}/review`, { decision: "approve" });
  await fund(server, person, { incomeCents: 1000, bountyCents: 1000 });
  const { account } = await person.read("/wallet");
  for (const walletType of ["income", "bounty"]) {
    // Withdrawals are asked for in whole yuan: 1000 cents become "10", and of 1099 cents 99 would
    // stay behind.
    const amount = String(Math.floor(account[`${walletType}_balance_cents`] / 100));
    const { withdrawal } = await write(person, "POST", "/wallet/withdrawals", {
      walletType,
      bindingId,
      amount,
    });
    const paid = { decision: "mark_paid", providerReference: randomUUID() };
    await write(staff, "POST", `/admin/withdrawals/${withdrawal.id}/review`, paid);
  }
}
