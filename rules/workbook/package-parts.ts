/*
 * Builds the XML parts of an .xlsx package that describe its structure, looks and drawings, as
 * pieces of text to be written one after another. Parts find each other by number: the sheet list
 * names rIds, a relation turns an rId into a path, and the content types say what lies there. The
 * table is sheet 1, so picture n has drawing n but sheet n + 1. Whoever changes one of these
 * numberings must change the others with it.
 */
import { xmlText } from "./order-table";

/** The parts of a workbook that hold no data, but tell a reader where the others are. */
export const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
/**
 * These addresses are names that a reader compares letter by letter; nothing is fetched from them.
 */
const SCHEMAS = "http://schemas.openxmlformats.org";
const RELATIONS = `${SCHEMAS}/officeDocument/2006/relationships`;
const TYPES = "application/vnd.openxmlformats-officedocument";

export const MAIN_NAMESPACE = `xmlns="${SCHEMAS}/spreadsheetml/2006/main"`;
export const RELATION_NAMESPACE = `xmlns:r="${RELATIONS}"`;
export const WORKBOOK_TYPE = `${TYPES}.spreadsheetml.sheet`;

/** From 1 */
export const numbered = (count: number, part: (number: number) => string) =>
  Array.from({ length: count }, (_, position) => part(position + 1));

/**
 * There is one sheet more than there are pictures: two pictures give sheets 1 to 3 and drawings 1
 * and 2.
 */
export function contentTypes(pictureCount: number): string[] {
  const byEnding = Object.entries({
    rels: "application/vnd.openxmlformats-package.relationships+xml",
    xml: "application/xml",
    png: "image/png",
    jpg: "image/jpeg",
    jpeg: "image/jpeg",
    gif: "image/gif",
  });
  // An override goes before the default of its ending; as mere "xml" a reader could not tell a
  // sheet from a drawing.
  const of = (name: string, type: string) =>
    `<Override PartName="/xl/${name}.xml" ContentType="${TYPES}.${type}+xml"/>`;
  return [
    `${DECLARATION}<Types xmlns="${SCHEMAS}/package/2006/content-types">`,
    ...byEnding.map(([ending, type]) => `<Default Extension="${ending}" ContentType="${type}"/>`),
    of("workbook", "spreadsheetml.sheet.main"),
    of("styles", "spreadsheetml.styles"),
    ...numbered(pictureCount + 1, (number) => of(`worksheets/sheet${number}`, "spreadsheetml.worksheet")),
    ...numbered(pictureCount, (number) => of(`drawings/drawing${number}`, "drawing")),
    "</Types>",
  ];
}

/**
 * The target may be a web address with "&" in it, so it is escaped here and must come unescaped.
 */
export function relation(number: number, type: string, target: string): string {
  // Without this mode a reader would look for the address as a part inside the package.
  const mode = type === "hyperlink" ? ' TargetMode="External"' : "";
  return `<Relationship Id="rId${number}" Type="${RELATIONS}/${type}" Target="${xmlText(target)}"${mode}/>`;
}

export const relations = (all: string[]) => [
  `${DECLARATION}<Relationships xmlns="${SCHEMAS}/package/2006/relationships">`,
  ...all,
  "</Relationships>",
];

/**
 * The name at position 0 gets rId1, so the workbook's relations must list the sheets in the same
 * order. Names go in unescaped and must hold no special characters of XML.
 */
export const sheetList = (names: string[]) => [
  `${DECLARATION}<workbook ${MAIN_NAMESPACE} ${RELATION_NAMESPACE}><sheets>`,
  ...names.map((name, at) => `<sheet name="${name}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`),
  "</sheets></workbook>",
];

/** Positions in the list of cell formats */
export const look = { plain: 0, heading: 1, link: 2 };

/**
 * The order of the formats is what `look` counts by: a new one goes at the end, and the written
 * counts rise with it.
 */
export function styles(): string[] {
  const font = (more: string, color = "") =>
    `<font>${more}<sz val="11"/>${color}<name val="Microsoft YaHei"/></font>`;
  // Number format 49 is "text": a cell that begins with "=" stays text also after it has been edited.
  const format = (fontId: number, wrap = "") =>
    `<xf numFmtId="49" fontId="${fontId}" fillId="0" borderId="0" xfId="0" applyNumberFormat="1" applyFont="1" applyAlignment="1"><alignment vertical="center"${wrap}/></xf>`;
  // Spreadsheet programs keep the first two fills for themselves, none and gray125, so both are
  // listed though the formats use only the first.
  return [
    `${DECLARATION}<styleSheet ${MAIN_NAMESPACE}>`,
    `<fonts count="3">${font("")}${font("<b/>")}${font("<u/>", '<color rgb="FF0563C1"/>')}</fonts>`,
    '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>',
    '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>',
    '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
    `<cellXfs count="3">${format(0)}${format(1, ' wrapText="1"')}${format(2)}</cellXfs>`,
    '<cellStyles count="1"><cellStyle name="常规" xfId="0" builtinId="0"/></cellStyles></styleSheet>',
  ];
}

/**
 * An inch has 914,400 EMU and, on a screen, 96 pixels.
 */
const EMU_PER_PIXEL = 9525;

/** A picture from the third row down: no larger than a screen, and no side too small to be seen. */
export function drawing(number: number, { width, height }: { width: number; height: number }): string[] {
  // One scale for both sides keeps the shape: 1640 × 2100 is halved to 820 × 1050. The 1 stops
  // small pictures from being enlarged by it.
  const scale = Math.min(1, 820 / width, 1050 / height);
  // The least side comes after the scale and may change the shape: 4000 × 100 shrinks to 820 ×
  // about 20, then is drawn 820 × 120.
  const side = (pixels: number) => Math.max(120, Math.round(pixels * scale)) * EMU_PER_PIXEL;
  const extent = `cx="${side(width)}" cy="${side(height)}"`;
  return [
    `${DECLARATION}<xdr:wsDr xmlns:xdr="${SCHEMAS}/drawingml/2006/spreadsheetDrawing" xmlns:a="${SCHEMAS}/drawingml/2006/main" ${RELATION_NAMESPACE}>`,
    "<xdr:oneCellAnchor><xdr:from><xdr:col>0</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>2</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:from>",
    `<xdr:ext ${extent}/><xdr:pic><xdr:nvPicPr><xdr:cNvPr id="${number}" name="验证图${number}"/><xdr:cNvPicPr/></xdr:nvPicPr>`,
    '<xdr:blipFill><a:blip r:embed="rId1"/><a:stretch><a:fillRect/></a:stretch></xdr:blipFill>',
    `<xdr:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${extent}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr>`,
    "</xdr:pic><xdr:clientData/></xdr:oneCellAnchor></xdr:wsDr>",
  ];
}
