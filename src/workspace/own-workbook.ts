/*
 * Builds the table of a task's approved orders in the browser, either as a workbook with the proof
 * pictures inside or as one XML text that links to them. Both begin with the same reading, which
 * picks the orders by review time, newest first, and finds how many proof columns are needed. The
 * workbook then loads every picture and converts those of other formats; the XML fetches none.
 */
import {
  headers,
  orderTexts,
  PRIVACY_LINE,
  proofText,
  TABLE_NAME,
  xmlText,
} from "../../rules/workbook/order-table";
import { WORKBOOK_TYPE } from "../../rules/workbook/package-parts";
import { type Picture, type Row, workbookOf } from "../../rules/workbook/workbook";
import { isRefusal } from "../client/api-error";
import { stampText } from "../common/time-text";
import { submissionForHost } from "../publisher/host-records";
import { readOwnTask } from "../publisher/own-tasks";
import { fetchProof } from "../publisher/proofs";
import { memberName, readAll, type Submission } from "../publisher/submissions";
import { proofLink } from "../review/proof-link";

/** The files that the app writes itself, for hosts and without a server. An empty end of the range is open. */
async function readRange(taskId: string, start: string, end: string) {
  const approved = await readApproved(taskId);
  // Open ends become 0 and infinity, so two empty texts keep every order with a readable review
  // time.
  const [from, to] = [start ? Date.parse(start) : 0, end ? Date.parse(end) : Number.POSITIVE_INFINITY];
  // Without a review time this is NaN, which fails both comparisons below: such a record is left
  // out even of an open range, and never reaches the sorting.
  const timeOf = ({ reviewedAt }: Submission) => Date.parse(reviewedAt ?? "");
  const records = approved.filter((record) => timeOf(record) >= from && timeOf(record) <= to);
  records.sort((a, b) => timeOf(b) - timeOf(a));
  // The widest order decides the columns: 0, 3 and 2 proofs make 3. There is at least one, even
  // for an empty table.
  const mostProofs = records.reduce((most, { proofFiles = [] }) => Math.max(most, proofFiles.length), 1);
  // The task is needed only for the order texts, so an empty range saves this request.
  const task = records.length > 0 && (await readOwnTask(taskId));
  const orders = task
    ? records.map((record) => ({ record, texts: orderTexts(task, record, stampText) }))
    : [];
  return { records, orders, mostProofs };
}

/** A task that the user does not have has no records. A failure of the line is no empty table. */
async function readApproved(taskId: string): Promise<Submission[]> {
  try {
    // The await is needed here: a promise returned without it would reject outside the try, and
    // the refusal would not be caught.
    return taskId ? await readAll(taskId, "approved") : [];
  } catch (error) {
    // Only the server's refusal counts as having no records; anything else goes on to the caller,
    // who would otherwise hand out an empty file.
    if (isRefusal(error)) return [];
    throw error;
  }
}

export async function buildWorkbook(taskId: string, start = "", end = "") {
  const { records, orders, mostProofs } = await readRange(taskId, start, end);
  const pictures: Picture[] = [];
  const rows: Row[] = [];
  // Orders go one after another, the pictures of one order together. One unreadable picture fails
  // the whole workbook.
  for (const { record, texts } of orders) {
    const own = await Promise.all((record.proofFiles ?? []).map((_file, at) => pictureOf(record, at)));
    // Rows refer to pictures by their place in the common list, so this must come before the push:
    // with 3 pictures collected, the next order's two get 3 and 4.
    rows.push({ texts, proofs: own.map((_, at) => pictures.length + at) });
    pictures.push(...own);
  }
  // All rows form a single block. The sheet count below is one for the table plus one for each
  // picture, so 5 pictures make 6.
  const pieces = await workbookOf({ rows: [rows], mostProofs, pictures }, new Date());
  const blob = new Blob(pieces, { type: WORKBOOK_TYPE });
  return {
    blob,
    records: records.map(submissionForHost),
    proofCount: pictures.length,
    sheetCount: pictures.length + 1,
  };
}

const endings: Record<string, Picture["ending"]> = {
  "image/jpeg": "jpg",
  "image/png": "png",
  "image/gif": "gif",
};

/** What a spreadsheet program cannot show becomes a PNG. */
async function pictureOf(record: Submission, position: number): Promise<Picture> {
  const file = await fetchProof(record, position);
  const image = Object.assign(new Image(), { src: URL.createObjectURL(file) });
  try {
    await image.decode().catch(() => Promise.reject(new Error("验证图无法读取")));
    // An image may decode and still report no size of its own; the fixed one then keeps the canvas
    // from being empty.
    const size = { width: image.naturalWidth || 720, height: image.naturalHeight || 960 };
    // Undefined for any other type, such as WebP; that alone sends the image through asPng. The
    // listed types keep their original bytes.
    const ending = endings[file.type];
    const bytes = new Uint8Array(await new Response(ending ? file : await asPng(image, size)).arrayBuffer());
    const heading = `${memberName(record)} · 订单 ${record.orderNo} · 验证图${position + 1}`;
    return { ...size, bytes, ending: ending ?? "png", heading };
  } finally {
    // Runs after the conversion too, because asPng still draws from this image.
    URL.revokeObjectURL(image.src);
  }
}

function asPng(image: HTMLImageElement, size: { width: number; height: number }): Promise<Blob> {
  // The size is set before drawing, since changing it later would clear the canvas.
  const canvas = Object.assign(document.createElement("canvas"), size);
  canvas.getContext("2d")?.drawImage(image, 0, 0, size.width, size.height);
  return new Promise((resolve, reject) =>
    canvas.toBlob((png) => (png ? resolve(png) : reject(new Error("验证图转换失败"))), "image/png"),
  );
}

/** The table alone, as one XML text whose links open the proofs in the app. */
export async function buildXmlTable(taskId: string, start = "", end = "") {
  const { records, orders, mostProofs } = await readRange(taskId, start, end);
  const evidenceLinks = records.flatMap(linksOf);
  return { records: records.map(submissionForHost), evidenceLinks, xml: xmlTable(orders, mostProofs) };
}

const linksOf = (record: Submission) => (record.proofFiles ?? []).map((_file, at) => proofLink(record, at));

/**
 * Every text and address passes through xmlText, as a name with "&" or "<" would break the
 * document.
 */
function xmlTable(orders: { record: Submission; texts: string[] }[], proofColumns: number): string {
  const NAMESPACE = "urn:schemas-microsoft-com:office:spreadsheet";
  const titles = headers(proofColumns);
  const cell = (text: string, more = "") =>
    `<Cell${more}><Data ss:Type="String">${xmlText(text)}</Data></Cell>`;
  // The style id must be the one declared in Styles below.
  const link = (to: string, at: number) =>
    cell(proofText(at), ` ss:StyleID="Hyperlink" ss:HRef="${xmlText(to)}"`);
  // Fills up to the number of titles, so the privacy line becomes one text followed by empty
  // cells. Links come right after the texts, so an order must have a text for every column before
  // the proofs; cells beyond the titles are dropped.
  const row = (texts: string[], links: string[] = []) => {
    const cells = [...texts.map((text) => cell(text)), ...links.map(link)];
    return `<Row>${titles.map((_title, at) => cells[at] ?? cell("")).join("")}</Row>`;
  };
  return [
    `<?xml version="1.0"?><?mso-application progid="Excel.Sheet"?><Workbook xmlns="${NAMESPACE}" xmlns:ss="${NAMESPACE}">`,
    '<Styles><Style ss:ID="Hyperlink"><Font ss:Color="#0563C1" ss:Underline="Single"/></Style></Styles>',
    `<Worksheet ss:Name="${TABLE_NAME}"><Table>${row([PRIVACY_LINE])}${row(titles)}`,
    ...orders.map(({ record, texts }) => row(texts, linksOf(record))),
    "</Table></Worksheet></Workbook>",
  ].join("");
}
