import { randomInt } from "node:crypto";
import sharp from "sharp";

const WIDTH = 168;
const HEIGHT = 64;
const PEN = 6.5;

/**
 * Strokes as points on a grid of 4 by 6, "xy" each. Letters that people mix up are left out, also side by side or with
 * a line across: W and H, K and X.
 */
const letters: Record<string, string> = {
  A: "062046 1434",
  E: "40000646 0333",
  K: "0006 400346",
  M: "0600234046",
  P: "06003041423303",
  T: "0040 2026",
  W: "0016233640",
  6: "4020020516364544331304",
};

type Point = [x: number, y: number];

export function newCaptchaCode(): string {
  const names = Object.keys(letters);
  return Array.from({ length: 4 }, () => names[randomInt(names.length)]).join("");
}

/**
 * A picture of the code, so that only pixels are left to read. Scripts cut letters apart and compare them. So these
 * touch, have no fixed place or size, and turn light where the ground is dark, which people hardly notice.
 */
export async function captchaPicture(code: string): Promise<string> {
  const word = wordStrokes(code);
  const end = Math.max(...word.flat().map(([x]) => x));
  const start = between(PEN, WIDTH - PEN - end);
  const [across, down] = [wave(2, 9), wave(3, 15)];
  const bent = ([x, y]: Point): Point => [start + x + across(y), y + down(x)];
  const lines = word.map((stroke) => `M${pointsAlong(stroke).map(bent).join(" ")}`);
  // Grey on nothing, so that the picture lies on any ground.
  const png = await sharp(
    drawing(
      `fill="none" stroke="#464646" stroke-width="${PEN}" stroke-linecap="round" stroke-linejoin="round"`,
      lines.join(""),
    ),
  )
    .composite([{ input: drawing('fill="#464646" fill-rule="evenodd"', ground()), blend: "xor" }])
    .png()
    .toBuffer();
  return `data:image/png;base64,${png.toString("base64")}`;
}

const drawing = (style: string, path: string) =>
  Buffer.from(`<svg width="${WIDTH}" height="${HEIGHT}"><path ${style} d="${path}"/></svg>`);

/** The letters side by side, from 0 on */
function wordStrokes(code: string): Point[][] {
  let end = -PEN;
  return [...code].flatMap((letter) => {
    const strokes = letterStrokes(letter);
    const xs = strokes.flat().map(([x]) => x);
    const shift = end + PEN + between(-1, 2) - Math.min(...xs);
    end = shift + Math.max(...xs);
    return strokes.map((stroke) => stroke.map(([x, y]): Point => [x + shift, y]));
  });
}

function letterStrokes(letter: string): Point[][] {
  const angle = between(-0.27, 0.27);
  const [wide, high] = [between(5.4, 7), between(5.6, 7.2)];
  const middle = HEIGHT / 2 + between(-5, 5);
  const place = (pair: string): Point => {
    const [x, y] = [(Number(pair[0]) - 2) * wide, (Number(pair[1]) - 3) * high];
    return [x * Math.cos(angle) - y * Math.sin(angle), middle + x * Math.sin(angle) + y * Math.cos(angle)];
  };
  return (letters[letter] as string).split(" ").map((stroke) => (stroke.match(/../g) as string[]).map(place));
}

/**
 * Dark below a wavy edge, with a line as its mirror image: running beside the edge, it would hide letters. It is too
 * thick to be taken out without them.
 */
function ground(): string {
  const middle = between(28, 36);
  const course = wave(between(7, 11), between(14, 22));
  const xs = Array.from({ length: WIDTH / 4 + 1 }, (_, step) => step * 4);
  const edge = xs.map((x) => [x, middle + course(x)]);
  const line = (side: number) => xs.map((x) => [x, middle - course(x) + side]);
  return `M0 ${HEIGHT} ${edge.join(" ")} ${WIDTH} ${HEIGHT}ZM${[...line(-2.4), ...line(2.4).reverse()].join(" ")}Z`;
}

function wave(height: number, length: number) {
  const start = between(0, 2 * Math.PI);
  return (at: number) => height * Math.sin(at / length + start);
}

/** Close enough together for a line through them to bend smoothly. */
function pointsAlong(stroke: Point[]): Point[] {
  return stroke.slice(1).flatMap(([toX, toY], index) => {
    const [fromX, fromY] = stroke[index] as Point;
    const steps = Math.ceil(Math.hypot(toX - fromX, toY - fromY) / 4);
    return Array.from(
      { length: steps + 1 },
      (_, step): Point => [fromX + ((toX - fromX) * step) / steps, fromY + ((toY - fromY) * step) / steps],
    );
  });
}

const between = (least: number, most: number) => least + (randomInt(10_000) / 10_000) * (most - least);
