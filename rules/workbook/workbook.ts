/*
 * Turns batches of approved orders, and pictures if there are any, into the pieces of an .xlsx
 * file. `parts` yields each part's name and content, and `zipOf` packs them. The table is written
 * batch by batch, and on the way it gathers the web addresses that it links to in a list shared
 * with `parts`. That list becomes a part of its own, so the table must be read to its end before
 * the next part is asked for.
 */
import { headers, PRIVACY_LINE, proofText, TABLE_NAME, xmlText } from "./order-table";
import {
  contentTypes,
  DECLARATION,
  drawing,
  look,
  MAIN_NAMESPACE,
  numbered,
  RELATION_NAMESPACE,
  relation,
  relations,
  sheetList,
  styles,
} from "./package-parts";
import { type Deflate, type Pieces, type ZipContent, zipOf } from "./zip";

/** A proof that lies in the file, on a sheet of its own */
export interface Picture {
  heading: string;
  bytes: Pieces[number];
  /**
   * Also the ending of the file's name in the package, so `contentTypes` must know it.
   */
  ending: "jpg" | "png" | "gif";
  width: number;
  height: number;
}

export interface Row {
  /**
   * In the order of `headers`, and no more than stand there before the proofs: a further text
   * would take the first proof's cell.
   */
  texts: string[];
  /** A web address, or a position in the workbook's pictures */
  proofs: (string | number)[];
}

interface Workbook {
  /** In batches, so that a long table is never held whole */
  rows: Iterable<Row[]> | AsyncIterable<Row[]>;
  /** The most that one row has */
  mostProofs: number;
  /**
   * A numeric proof counts from 0 in this list, while sheet names count from 1: proof 0 leads to
   * "验证图1".
   */
  pictures?: Picture[];
}

/** An .xlsx file of approved orders. Every cell is text. */
export function workbookOf(workbook: Workbook, now: Date, deflate?: Deflate): Promise<Pieces> {
  return zipOf(parts(workbook), now, deflate);
}

function* parts({ rows, mostProofs, pictures = [] }: Workbook): Iterable<[string, ZipContent]> {
  const sheets = [TABLE_NAME, ...numbered(pictures.length, pictureSheetName)];
  // Sheet n gets rId n, as `sheetList` expects; the styles take the next free number.
  const toSheets = numbered(sheets.length, (n) => relation(n, "worksheet", `worksheets/sheet${n}.xml`));
  const toOne = (type: string, target: string) => relations([relation(1, type, target)]);
  const numbers = pictures.map((picture, position) => [position + 1, picture] as const);
  const toWeb: string[] = [];

  yield ["[Content_Types].xml", contentTypes(pictures.length)];
  yield ["_rels/.rels", toOne("officeDocument", "xl/workbook.xml")];
  yield ["xl/workbook.xml", sheetList(sheets)];
  yield [
    "xl/_rels/workbook.xml.rels",
    relations([...toSheets, relation(sheets.length + 1, "styles", "styles.xml")]),
  ];
  yield ["xl/styles.xml", styles()];
  yield ["xl/worksheets/sheet1.xml", tableSheet(rows, Math.max(1, mostProofs), toWeb)];
  for (const [n, picture] of numbers) yield [`xl/worksheets/sheet${n + 1}.xml`, pictureSheet(picture)];
  // Complete only now that the table has been read. A batch without web addresses adds an empty
  // string, so the list's length would not tell whether there are any.
  if (toWeb.some(Boolean)) yield ["xl/worksheets/_rels/sheet1.xml.rels", relations(toWeb)];
  for (const [n] of numbers) {
    yield [`xl/worksheets/_rels/sheet${n + 1}.xml.rels`, toOne("drawing", `../drawings/drawing${n}.xml`)];
  }
  for (const [n, picture] of numbers) {
    yield [`xl/drawings/drawing${n}.xml`, drawing(n, picture)];
    yield [`xl/drawings/_rels/drawing${n}.xml.rels`, toOne("image", `../media/image${n}.${picture.ending}`)];
  }
  for (const [n, { ending, bytes }] of numbers) yield [`xl/media/image${n}.${ending}`, [bytes]];
}

const pictureSheetName = (number: number) => `验证图${number}`;

/** A sheet with more is called damaged. Further addresses stand in their cells as text. */
const MOST_LINKS = 65_530;

/** In characters: a time has 19. */
const wideColumns: Record<string, number> = { 提交说明: 26, 提交时间: 20, 审核时间: 20 };

/** Adds to `toWeb` the addresses that its links name. */
async function* tableSheet(batches: Workbook["rows"], proofColumns: number, toWeb: string[]) {
  const titles = headers(proofColumns);
  const firstProof = titles.length - proofColumns;
  const widths = titles.map((title, at) => (at >= firstProof ? 20 : (wideColumns[title] ?? 16)));
  yield `${sheetStart(widths)}<row r="1">${cell(0, 1, PRIVACY_LINE)}</row>`;
  yield row(
    2,
    titles.map((title, column) => cell(column, 2, title, look.heading)),
  );

  const links: string[] = [];
  let linkCount = 0;
  // Rows 1 and 2 hold the privacy line and the titles; raised before each order, the number starts
  // at 3.
  let number = 2;
  for await (const batch of batches) {
    // One string per batch, so that what must wait for the table's end is a short list of strings.
    const written = { rows: "", links: "", toWeb: "" };
    const proofCell = (proof: string | number | undefined, position: number) => {
      const column = firstProof + position;
      // A missing proof does not raise the count, and the first link gets 1. Links to picture
      // sheets use up numbers too: the rIds of web links may have gaps, but each is the same in
      // cell link and relation.
      if (proof === undefined || ++linkCount > MOST_LINKS) return cell(column, number, String(proof ?? ""));
      const isWeb = typeof proof === "string";
      const target = isWeb ? `r:id="rId${linkCount}"` : toSheet(pictureSheetName(proof + 1));
      if (isWeb) written.toWeb += relation(linkCount, "hyperlink", proof);
      written.links += link(columnLetters(column) + number, target, proofText(position));
      return cell(column, number, proofText(position), look.link);
    };
    for (const { texts, proofs } of batch) {
      number++;
      written.rows += row(number, [
        ...texts.map((text, column) => cell(column, number, text)),
        ...Array.from({ length: proofColumns }, (_, position) => proofCell(proofs[position], position)),
      ]);
    }
    links.push(written.links);
    toWeb.push(written.toWeb);
    yield written.rows;
  }
  // The format wants the links after all rows, so they have waited until here. It allows no empty
  // list of links, hence the check.
  yield "</sheetData>";
  if (linkCount > 0) yield* ["<hyperlinks>", ...links, "</hyperlinks>"];
  yield "</worksheet>";
}

/**
 * Heading and way back fill the two rows above the picture, which `drawing` anchors in the third.
 * The drawing must follow the links, and its rId1 is the sheet's only relation.
 */
function pictureSheet({ heading }: Picture): string[] {
  const back = `点击返回${TABLE_NAME}`;
  return [
    sheetStart([110]),
    row(1, [cell(0, 1, heading, look.heading)]),
    row(2, [cell(0, 2, back, look.link)], 22),
    `</sheetData><hyperlinks>${link("A2", toSheet(TABLE_NAME), back)}</hyperlinks>`,
    '<drawing r:id="rId1"/></worksheet>',
  ];
}

/**
 * Leaves `sheetData` open: the caller adds the rows and closes it.
 */
function sheetStart(widths: number[]): string {
  const columns = widths.map(
    (width, at) => `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"/>`,
  );
  return `${DECLARATION}<worksheet ${MAIN_NAMESPACE} ${RELATION_NAMESPACE}><cols>${columns.join("")}</cols><sheetData>`;
}

const row = (number: number, cells: string[], height = 24) =>
  `<row r="${number}" ht="${height}" customHeight="1">${cells.join("")}</row>`;

/**
 * The text stands in the cell itself, not in a table of shared strings, which would be complete
 * only after the last row.
 */
function cell(column: number, rowNumber: number, text: string, style = look.plain): string {
  // A reader takes "_x0041_" for the code of a character.
  const literal = xmlText(text).replace(/_(?=x[0-9a-f]{4}_)/gi, "_x005F_");
  return `<c r="${columnLetters(column)}${rowNumber}" t="inlineStr"${style ? ` s="${style}"` : ""}><is><t xml:space="preserve">${literal}</t></is></c>`;
}

/**
 * The quotation marks let a sheet's name hold any letters, but the name itself must have no
 * apostrophe.
 */
const toSheet = (name: string) => `location="&apos;${name}&apos;!A1"`;
const link = (at: string, target: string, text: string) =>
  `<hyperlink ref="${at}" ${target} display="${text}"/>`;

/** 0 → "A", 26 → "AA" */
function columnLetters(column: number): string {
  // These letters have no zero, hence the − 1: for 39, 39 / 26 gives 1, less 1 is 0, "A"; the rest
  // 13 is "N", together "AN".
  const before = column < 26 ? "" : columnLetters(Math.floor(column / 26) - 1);
  return before + String.fromCharCode(65 + (column % 26));
}
