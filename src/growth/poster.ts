/*
 * Paints the invitation poster on a canvas that is never put into the document and returns it as a
 * PNG. The painters share one pen and must run from back to front, since each covers what lies
 * under it. Positions are fixed pixels of the 750 × 1050 picture, so texts and shapes have to be
 * moved together. The three helpers at the end set the styles they use on each call, so no painter
 * depends on what the pen was left with.
 */
import { paysForFriends } from "../client/invitation";
import { darkModules, fitsQrCode } from "./qr-code";

type Pen = CanvasRenderingContext2D;
type Box = [x: number, y: number, width: number, height: number, radius: number];

/** What the poster and its preview say */
export const posterTexts = {
  slogan: "让每份认真都有回报",
  kicker: "轻松接单 · 灵活赚收益",
  headline: ["发现好任务", "开启你的增收计划"],
  // Asked at each use, so that the third chip follows the present setting; as a plain array it
  // would be fixed at load.
  chips: () => ["做任务", "赚收益", ...(paysForFriends() ? ["邀好友"] : [])],
  codeHint: "注册时填写邀请码即可建立邀请关系",
};

/** The picture that a user sends to friends, 750 × 1050. Nothing when the device cannot make it. */
export async function posterPicture(inviteCode: string, link: string): Promise<Blob | null> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 750, height: 1050 });
  const pen = canvas.getContext("2d");
  if (!pen) return null;
  paintGround(pen);
  paintMessage(pen);
  paintCoins(pen);
  paintCodeCard(pen, inviteCode, link);
  // `toBlob` hands over null when the picture cannot be encoded, so callers meet the same null as
  // for a missing context.
  return new Promise((resolve) => canvas.toBlob(resolve, "image/png"));
}

function paintGround(pen: Pen) {
  const gradient = pen.createLinearGradient(0, 0, 750, 1050);
  gradient.addColorStop(0, "#ec402f");
  gradient.addColorStop(0.56, "#f35a32");
  gradient.addColorStop(1, "#f79a3c");
  // The corners outside the radius stay transparent, which PNG keeps.
  fillBox(pen, [0, 0, 750, 1050, 54], gradient);
  ring(pen, 680, 70, 190, 3, "#ffffff30");
}

function paintMessage(pen: Pen) {
  const { slogan, kicker, headline, chips } = posterTexts;
  fillBox(pen, [58, 58, 76, 76, 24], "#ffffff24");
  write(pen, "榕", 96, 111, "900 42px", "#fff", "center");
  write(pen, "榕帆集", 155, 88, "900 30px", "#fff");
  write(pen, slogan, 155, 120, "18px", "#ffe1d6");
  write(pen, kicker, 60, 220, "22px", "#ffe1d4");
  for (const [line, text] of headline.entries()) write(pen, text, 60, 300 + 80 * line, "900 62px", "#fff");
  for (const [position, text] of chips().entries()) {
    // A chip is 120 wide with a gap of 14, so the chips start at 60, 194 and 328. The text is
    // centred at half the width, `x + 60`.
    const x = 60 + 134 * position;
    fillBox(pen, [x, 425, 120, 48, 24], "#ffffff22");
    write(pen, text, x + 60, 457, "19px", "#fff", "center");
  }
}

const coins = [
  { x: 155, y: 665, radius: 72, sign: "¥", size: 64 },
  { x: 365, y: 610, radius: 52, sign: "+", size: 48 },
  { x: 575, y: 680, radius: 66, sign: "¥", size: 56 },
];

function paintCoins(pen: Pen) {
  for (const { x, y, radius, sign, size } of coins) {
    // A box whose radius is half its side is a circle: radius 72 gives a square of 144 with its
    // corners fully rounded.
    fillBox(pen, [x - radius, y - radius, 2 * radius, 2 * radius, radius], "#ffd36b");
    ring(pen, x, y, radius, 11, "#fff3a4");
    // Text is placed by its baseline, not its middle, so it is lowered by about a third of its
    // size: at y 665 and size 64 the baseline lies near 688.
    write(pen, sign, x, y + 0.36 * size, `900 ${size}px`, "#d85b27", "center");
  }
}

function paintCodeCard(pen: Pen, inviteCode: string, link: string) {
  fillBox(pen, [45, 790, 660, 205, 38], "#fff");
  write(pen, "我的邀请码", 82, 850, "22px", "#9a8a83");
  write(pen, inviteCode, 82, 925, "900 58px", "#e34d35");
  write(pen, posterTexts.codeHint, 82, 965, "18px", "#9b8c85");
  // A link too long for the code leaves the card with the invitation code alone. The check stands
  // before the caption too, so nobody is told to scan an empty space.
  if (!fitsQrCode(link)) return;
  write(pen, "扫码注册", 597, 980, "16px", "#756964", "center");
  // Whole pixels keep the edges sharp; the card around them is the quiet zone.
  pen.fillStyle = "#111";
  // Each module is a square of 3 pixels: row 2, column 5 lands at x 557, y 835.
  for (const [row, column] of darkModules(link)) pen.fillRect(542 + 3 * column, 829 + 3 * row, 3, 3);
}

/** Older web views have no `roundRect`. */
function fillBox(pen: Pen, [x, y, width, height, radius]: Box, fill: string | CanvasGradient) {
  // The path starts behind the top left corner and goes clockwise. `arcTo` draws the straight edge
  // up to each curve itself, so no `lineTo` is needed. The radius must not exceed half the shorter
  // side, or the arcs overlap.
  const [right, bottom] = [x + width, y + height];
  pen.beginPath();
  pen.moveTo(x + radius, y);
  pen.arcTo(right, y, right, bottom, radius);
  pen.arcTo(right, bottom, x, bottom, radius);
  pen.arcTo(x, bottom, x, y, radius);
  pen.arcTo(x, y, right, y, radius);
  pen.fillStyle = fill;
  pen.fill();
}

function ring(pen: Pen, x: number, y: number, radius: number, width: number, colour: string) {
  pen.beginPath();
  pen.arc(x, y, radius, 0, 2 * Math.PI);
  pen.lineWidth = width;
  pen.strokeStyle = colour;
  pen.stroke();
}

function write(
  pen: Pen,
  text: string,
  x: number,
  baseline: number,
  font: string,
  colour: string,
  align: CanvasTextAlign = "left",
) {
  // Callers give weight and size, and the family is added here, since a canvas ignores a font
  // without one. Nothing wraps or shrinks the text, so a longer one needs room at its place.
  pen.font = `${font} "Microsoft YaHei", sans-serif`;
  pen.fillStyle = colour;
  pen.textAlign = align;
  pen.fillText(text, x, baseline);
}
