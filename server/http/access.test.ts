/*
 * Asks the routes of a running server who gets an answer, and compares that with the access rules.
 * The first test sends each route without a token, and the admin ones also as an ordinary member.
 * The second creates records through a worker, a publisher and a guest, then asks for each as a
 * stranger, who must get 404, and as its owner, who must succeed. The lists between the tests
 * decide which routes the second one leaves out and what it sends.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { cases, deletions, rewards } from "../database/schema";
import { takeDown } from "../publisher/takedown";
import { openOrder, workerOn } from "../testing/orders";
import { bytesOf, jpegAddress } from "../testing/pictures";
import { screenshot } from "../testing/publisher";
import { allRoutes } from "../testing/routes";
import { openTestServer, type TestUser } from "../testing/server";

const server = await openTestServer();

type Route = `${"GET" | "POST" | "PUT" | "PATCH" | "DELETE"} ${string}`;

const routes = (await allRoutes()).map(({ method, url }) => `${method} ${url}` as Route);

/**
 * The path goes out as it stands. In the first test even ":id" stays in it, which does no harm:
 * the token and the role are checked before parameters and body are validated.
 */
function askRoute(user: Pick<TestUser, "ask">, route: Route, body?: object) {
  const [method, path] = route.split(" ") as Parameters<TestUser["ask"]>;
  return user.ask(method, path, body);
}

/** What strangers may ask. A route is added here only on purpose. */
const forAnyone = `
  POST /auth/captcha
  POST /auth/login
  POST /auth/logout
  POST /auth/password/reset
  POST /auth/register
  POST /auth/sms/send
  POST /auth/sms/verify
  POST /auth/wechat/official-account/callback
  GET /auth/wechat/official-account/callback
  GET /auth/wechat/official-account/consent
  GET /content
  GET /files/downloads/:token
  GET /files/pictures/:pictureId
  GET /game-trials/providers
  GET /payments/:id/return
  POST /payments/:id/notification
  GET /system/config
  GET /tasks
  GET /ui/home-config`;

test("without a token only the public routes answer, and /admin only to administrators", async () => {
  const member = await server.newUser();
  const open: Route[] = [];
  const openToMembers: Route[] = [];
  for (const route of routes) {
    // Whatever is not 401 counts as open, even a 400 or 404, because the request then got past the
    // token check.
    if ((await askRoute(server, route)).statusCode !== 401) open.push(route);
    if (!route.includes(" /admin/")) continue;
    if ((await askRoute(member, route)).statusCode !== 403) openToMembers.push(route);
  }
  // Compares both ways: a new public route missing from the list fails, and so does a listed route
  // that has gone or now wants a token.
  expect(open.sort()).toEqual(forAnyone.trim().split(/\n\s*/).sort());
  expect(openToMembers).toEqual([]);
});

/** Records that everyone may know of, by the start of their address; of a binding of WeChat only that it has expired. */
const shared = [
  "/official-activities/",
  "/tasks/",
  "/users/",
  "/blacklist/",
  "/discover/posts/",
  "/auth/wechat/",
];

/** These routes name a key, a mission, a month or a tier, and look for it among the asker's own records only. */
const amongOwn = [
  "/writes/",
  "/benefits/",
  "/growth-rewards/",
  "/invites/leader-subsidies/",
  "/leaderboards/",
];

/**
 * Size and hash in the body below are computed from these same bytes, so the announced upload
 * agrees with itself.
 */
const picture = bytesOf("image/jpeg");

/** Fits every route: what a route does not know it ignores. */
const body = {
  idempotencyKey: "somebody-else",
  clientRequestId: "somebody-else",
  expectedRevision: 0,
  expectedVersion: 0,
  additionalSlots: 1,
  type: "text",
  content: "你好",
  message: "你好，请帮我看看",
  category: "其他原因",
  reason: "其他原因：截图里能看到全部要求的内容",
  statement: "请看截图，内容都符合要求",
  evidence: [jpegAddress],
  decision: "approve",
  action: "publisher_approve",
  proofs: [],
  note: "",
  stepValues: [],
  rating: 5,
  tags: ["审核快"],
  expiresInSeconds: 300,
  maxDownloads: 1,
  amount: "10",
  purpose: "task_proof",
  originalName: "proof.jpg",
  contentType: "image/jpeg",
  sizeBytes: picture.length,
  sha256: createHash("sha256").update(picture).digest("hex"),
  dataUrl: jpegAddress,
};

/**
 * Spread after the common body, so its 86_400 seconds replace the 300 there.
 */
const everything = { startAt: "2000-01-01", endAt: "2999-01-01", expiresInSeconds: 86_400 };

/**
 * Keyed by the route as registered, with its parameter names. These fields are spread last and
 * win: a message goes out with type "image" instead of "text".
 */
const differing: Record<string, object> = {
  "PATCH /publisher/tasks/:id": { category: "其他", stepDetails: [screenshot] },
  "POST /conversations/:id/messages": { type: "image", content: jpegAddress },
  "POST /publisher/tasks/:id/application-exports": everything,
  "POST /publisher/tasks/:id/boosts": { type: "refresh" },
  "POST /publisher/tasks/:id/recommendation": { days: 1 },
  "POST /publisher/tasks/:id/schedule-plans": { type: "top", startsAt: "2999-01-01", durationHours: 1 },
};

/** Replaces the pictures of a request by broken ones: a stranger is refused before they are decoded. */
const unreadable = (sent: object): object =>
  JSON.parse(JSON.stringify(sent).replaceAll(jpegAddress, "data:image/jpeg;base64,AAAA"));

// The answer is 404 rather than 403, so that a stranger cannot learn from it which ids exist.
test("somebody else's record answers as if it did not exist", async () => {
  const { worker, publisher, task, own, ...order } = await openOrder(server);
  await order.signUp();
  for (let round = 0; round < 3; round++) {
    await order.submit();
    await order.reject();
  }
  const dispute = (await order.appeal()).json().dispute;
  const make = async (path: string, more?: object) =>
    (await worker.ask("POST", path, { ...body, ...more })).json();
  // Gives undefined for an empty list. Reading its id then throws, so a missing record stops the
  // test during preparation.
  const first = async (path: string, user = worker) => (await user.ask("GET", path)).json().items[0];
  const { fileId, upload } = await make("/files/sts-credentials");
  const { conversation } = await make("/conversations", { taskId: task.id, peerId: publisher.id });
  const { comment } = await make(`/discover/posts/${(await first("/discover/posts")).id}/comments`);
  const { ticket } = await make("/support/tickets", { category: "other", subject: "请帮我看看" });
  const { payment } = await make("/wallet/topups");
  // This case, the red packet and the deletion are written straight into the database, with the
  // worker as their user.
  const [device] = await server.db
    .insert(cases)
    .values({ type: "device", status: "pending", userId: worker.id, category: "" })
    .returning();
  const [packet] = await server.db
    .insert(rewards)
    .values({
      userId: worker.id,
      friendId: publisher.id,
      type: "red_packet",
      key: "packet",
      amountCents: 30,
      status: "pending",
    })
    .returning();
  const [deletion] = await server.db
    .insert(deletions)
    .values({ userId: worker.id, dueAt: new Date("2999-01-01") })
    .returning();
  const { leaderApplication } = await make("/invites/leader-applications");
  // A second worker goes through to approval, as the first one's order is in dispute. The steps
  // run one after another, since each builds on the one before.
  const paid = await workerOn(server, publisher, task.id);
  for (const step of [paid.signUp, paid.submit, paid.approve]) await step();
  await publisher.ask("POST", `/publisher/tasks/${task.id}/application-exports`, { ...body, ...everything });
  // In the table below he owns only his session, so whatever the session routes do to it leaves
  // the other owners signed in.
  const guest = await server.newUser();
  const charges = { code: "R01", reason: "内容违规", penalty: "下架", canRectify: true };
  await server.db.transaction((tx) => takeDown(tx, task, charges, guest.id));

  // One row for each kind of private address: how it starts, who owns the record, and its id. A
  // new private route with a parameter needs a matching row here.
  const records: [start: string, owner: TestUser, id: string | undefined][] = [
    ["/account/data-exports/", worker, (await make("/account/data-exports", { format: "json" })).export.id],
    ["/account/deletion/", worker, deletion?.id],
    ["/applications/", worker, (await own()).id],
    ["/auth/sessions/", guest, (await first("/auth/sessions", guest)).id],
    ["/conversations/", worker, conversation.id],
    ["/discover/comments/", worker, comment.id],
    ["/files/", worker, fileId],
    ["/invites/leader-applications/", worker, leaderApplication.id],
    ["/invites/login-red-packets/", worker, packet?.id],
    ["/invites/risk-cases/", worker, device?.id],
    ["/notifications/", worker, (await first("/notifications")).id],
    ["/official-messages/", worker, (await first("/official-messages")).id],
    ["/order-disputes/", publisher, dispute.id],
    ["/payments/", worker, payment.id],
    [
      "/publisher/application-exports/",
      publisher,
      (await first("/publisher/application-exports", publisher)).id,
    ],
    ["/publisher/applications/", publisher, (await own()).id],
    ["/publisher/tasks/", publisher, task.id],
    ["/support/tickets/", worker, ticket.id],
  ];
  // Has a valid token but none of the records, so a refusal comes from the record and not from the
  // sign-in.
  const stranger = await server.newUser();
  for (const route of routes) {
    // The space before the start ties it to the beginning of the path: "/tasks/" does not match
    // "GET /publisher/tasks/:id", which therefore stays private.
    const isPrivate = !["/admin/", ...amongOwn, ...shared].some((start) => route.includes(` ${start}`));
    if (!route.includes("/:") || !isPrivate || forAnyone.includes(route)) continue;
    // Without a matching row the owner is undefined. The owner's check below then compares
    // undefined with 200 or 409 and fails, naming the route.
    const [, owner, id] = records.find(([start]) => route.includes(` ${start}`)) ?? [];
    // The first replacement changes only the first parameter, which becomes the record's id. A
    // further ":n" becomes 0, and a further ":planId" the task's id.
    const address = route
      .replace(/:\w+/, id ?? "")
      .replace(":n", "0")
      .replace(":planId", task.id) as Route;
    const sent = route.startsWith("GET") ? undefined : { ...body, ...upload, ...differing[route] };
    // The stranger asks first, because the owner's request may change or remove the record. The
    // route stands beside the status so that a failure shows which one it was. The owner may also
    // get 409, as several routes work on the same record and an earlier one may have changed its
    // state.
    expect([route, (await askRoute(stranger, address, sent && unreadable(sent))).statusCode]).toEqual([
      route,
      404,
    ]);
    // The owner's own request succeeds, so the stranger was not refused for a missing record or a wrong request.
    expect([route, owner && (await askRoute(owner, address, sent)).statusCode]).toEqual([
      route,
      expect.toBeOneOf([200, 409]),
    ]);
  }
});
