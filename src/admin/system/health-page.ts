/*
 * Reads the health of the service and draws it as tiles and cards, or draws the failure with a
 * button to try again. `readHealth` returns failures as values together with the response headers,
 * since both outcomes show the request's id. When the server names a waiting time, the finding
 * records when it ends; a click before then disables the button and starts a timer that enables it
 * again. The timer does not read anything itself, so a new request always takes another click.
 */
import { api, type ReplyOf } from "../../client/api";
import { ApiError, errorOf } from "../../client/api-error";
import { html } from "../../common/markup";
import { statusMessage } from "../../common/problem";
import { onConsole } from "../frame/console";
import { consolePage } from "../frame/page";
import { card, row, stat } from "../frame/parts";
import { pill } from "../frame/records";
import { timeText } from "../frame/texts";

type Health = ReplyOf<"GET /admin/system/health">;

/** A failure is this page's finding too. `isWaiting`: the button was pressed before `retryAt`. */
type Finding = { headers: Headers } & (
  | { health: Health }
  | { error: unknown; delay: number; retryAt: number; isWaiting: boolean }
);

export const healthPage = consolePage({
  mode: "system",
  loading: "正在读取系统运行状态的真实数据…",
  first: {},
  ask: readHealth,
  draw: (finding) => ("health" in finding ? report(finding.health, finding.headers) : failure(finding)),
});

async function readHealth(): Promise<Finding> {
  // Starts empty and stands outside the `try` so that both branches have headers to return, even
  // when the request failed before a response arrived.
  let headers = new Headers();
  const onHeaders = (received: Headers) => {
    headers = received;
  };
  try {
    const health = await api("GET /admin/system/health", { onHeaders });
    return { health, headers };
  } catch (error) {
    // An error that is not an `ApiError` has no payload to look into; the empty object then leaves
    // the header as the only source of a delay.
    const { retryAfterSeconds } = errorOf(error instanceof ApiError && error.payload).details ?? {};
    // The reply's own number goes before the header. An absent header gives `Number(null)`, which
    // is 0; a header holding a date gives NaN and also ends as 0; negative numbers are raised to
    // 0.
    const delay = Math.max(0, Number(retryAfterSeconds ?? headers.get("Retry-After")) || 0);
    // A delay of 30 puts `retryAt` 30,000 ms ahead. A delay of 0 makes it the present moment, so
    // the button works at once.
    return { error, headers, delay, retryAt: Date.now() + delay * 1000, isWaiting: false };
  }
}

export function startHealth() {
  onConsole("click", "[data-phase7-system-refresh]", () => {
    const finding = healthPage.value;
    // A healthy report can be refreshed at any time, and so can a failure whose waiting time is
    // over. Only the remaining case goes on to the waiting state below.
    if (!finding || "health" in finding || finding.retryAt <= Date.now()) return healthPage.open();
    // A new object, which also serves as a mark: the timer recognises by identity whether this
    // very state is still on the page.
    const waiting = { ...finding, isWaiting: true };
    healthPage.change(() => waiting);
    // If something else has been read meanwhile, the timer leaves it alone. Otherwise the original
    // finding returns with the button enabled, and `retryAt` 0 ensures that the next click is not
    // held back by a clock a few milliseconds behind.
    setTimeout(
      () => healthPage.change((shown) => (shown === waiting ? { ...finding, retryAt: 0 } : shown)),
      finding.retryAt - Date.now(),
    );
  });
}

/**
 * With a delay of 30 the text for 429 names 30 seconds; with 0 it only asks to try later. The
 * disabled button shows the full delay and does not count down.
 */
function failure({ error, headers, delay, isWaiting }: Exclude<Finding, { health: Health }>) {
  const byStatus: Record<number, [title: string, text: string]> = {
    403: ["无权查看运行状态", "该页面仅对平台管理员开放。"],
    429: ["请求过于频繁", `请${delay ? ` ${delay} 秒` : "稍"}后重新读取运行状态。`],
    503: ["服务暂未就绪", "数据库或必需迁移尚未就绪，请联系运维检查。"],
  };
  const [title, text] = byStatus[(error instanceof ApiError && error.status) || 0] ?? [
    "运行状态读取失败",
    statusMessage(error),
  ];
  const requestId = headers.get("X-Request-Id");
  return card(
    { title },
    html`<p role="alert">${text}</p>${requestId && html`<p class="kvl-admin-trace">请求ID：${requestId}</p>`}
<button type="button" class="btn" data-phase7-system-refresh ${delay > 0 && html`data-retry-after="${delay}"`} ${isWaiting && "disabled"}>${isWaiting ? `${delay} 秒后可重试` : "重新读取"}</button>`,
  );
}

function durationText(seconds: number) {
  // Hours and minutes are what remains after the larger unit. 93,784 seconds give 1 day, 2 hours
  // and 3 minutes.
  const [days, hours, minutes] = [seconds / 86_400, (seconds / 3600) % 24, (seconds / 60) % 60].map(
    Math.floor,
  );
  // Only the two largest units are shown, so the example above reads 1天 2小时. 3,900 seconds read
  // 1小时 5分钟, and less than a minute reads 0分钟.
  if (days) return `${days}天 ${hours}小时`;
  return hours ? `${hours}小时 ${minutes}分钟` : `${minutes}分钟`;
}

/**
 * A status other than "ok" is shown in the server's own word, and an empty one as unknown.
 * `statePill` colours both of these as bad.
 */
const stateText = (status: string) => (status === "ok" ? "正常" : status || "未知");
const statePill = (status: string) => pill(stateText(status), status === "ok" ? "ok" : "bad");

/**
 * The headers belong to the same response as the figures, so the request id and the remaining
 * quota describe exactly this reading.
 */
function report(health: Health, headers: Headers) {
  const { generatedAt, service } = health;
  return [
    tiles(health),
    card(
      {
        title: "平台运行状态",
        note: "数据由正式管理接口实时返回；本页只读，不提供通用配置读写，也不展示连接串、密钥或环境变量明细",
      },
      html`<p><small>生成时间：${timeText(generatedAt)} · 环境：${service.environment} · Node ${service.nodeVersion}</small></p><button
  type="button" class="btn small" data-phase7-system-refresh>刷新状态</button>`,
    ),
    html`<div class="kvl-admin-split">${serviceCard(health)}${safeguardCard(health, headers)}</div>`,
    card(
      { title: "请求追踪", note: "请求ID仅用于与服务端日志对应，不作为任何业务主键。" },
      html`<p class="kvl-admin-trace">${headers.get("X-Request-Id") || "响应未提供 X-Request-Id"}</p>`,
    ),
  ];
}

function tiles({ service, database, safeguards: { rateLimiting }, jobs }: Health) {
  const tone = (isWell: boolean) => (isWell ? "" : "pending");
  const { current, latest } = database.migrations;
  // Plans and account deletions are added for one tile: 3 and 2 show as 5 with the pending tone,
  // and only a sum of 0 gives the normal one.
  const due = jobs.dueTaskPlans + jobs.dueAccountDeletions;
  return html`<div class="kvl-admin-status-grid kvl-ops-summary five">${[
    stat(
      "服务状态",
      stateText(service.status),
      `运行 ${durationText(service.uptimeSeconds)}`,
      tone(service.status === "ok"),
    ),
    stat(
      "数据库",
      stateText(database.status),
      `连接池 ${database.pool.total}`,
      tone(database.status === "ok"),
    ),
    stat("数据库迁移", current ? "已就绪" : "待升级", latest || "无记录", tone(current)),
    stat(
      "接口限流",
      rateLimiting.enabled ? "已启用" : "未启用",
      `${rateLimiting.activeBuckets} 个活跃桶`,
      tone(rateLimiting.enabled),
    ),
    stat("到期作业", due, `计划 ${jobs.dueTaskPlans} · 注销 ${jobs.dueAccountDeletions}`, tone(due === 0)),
  ]}</div>`;
}

function serviceCard({ service, database: { status, pool, migrations } }: Health) {
  // Both migration rows take their pill from `current`; the names of the required and latest
  // migrations are shown but not compared here.
  const { current, required, latest, latestAppliedAt } = migrations;
  return card(
    { title: "服务与数据库" },
    row("服务进程", `持续运行 ${durationText(service.uptimeSeconds)}`, statePill(service.status)),
    row("数据库连接池", `总连接 ${pool.total} · 空闲 ${pool.idle} · 等待 ${pool.waiting}`, statePill(status)),
    row("必需迁移", required, current ? pill("当前", "ok") : pill("落后", "bad")),
    row(
      "最新迁移",
      `${latest || "-"} · ${timeText(latestAppliedAt)}`,
      current ? pill("匹配", "ok") : pill("需处理"),
    ),
  );
}

function safeguardCard({ safeguards: { rateLimiting }, jobs }: Health, headers: Headers) {
  const duePill = (count: number) => pill(count, count > 0 ? "warn" : "ok");
  // Header values are strings or null. A remaining quota of "0" is a non-empty string, so it is
  // shown as 0, and the dash appears only when the header is absent or empty.
  const [limit, remaining] = [headers.get("X-RateLimit-Limit"), headers.get("X-RateLimit-Remaining")];
  return card(
    { title: "保护与后台作业" },
    row(
      "数据库共享限流",
      `活跃限流桶 ${rateLimiting.activeBuckets}；不会显示网络来源摘要`,
      rateLimiting.enabled ? pill("启用", "ok") : pill("关闭", "warn"),
    ),
    row("到期任务计划", "等待调度执行的置顶、刷新等计划", duePill(jobs.dueTaskPlans)),
    row("到期账号注销", "到冷静期且等待执行或复检的申请", duePill(jobs.dueAccountDeletions)),
    row(
      "本次接口额度",
      limit ? `上限 ${limit} · 剩余 ${remaining || 0}` : "响应未提供额度头",
      pill(remaining || "-", "ok"),
    ),
  );
}
