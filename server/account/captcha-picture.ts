import { randomInt } from "node:crypto";
import sharp from "sharp";

const WIDTH = 168;
const HEIGHT = 64;

/** Strokes as points on a grid of 4 by 6, "xy" each. Letters that people mix up are left out. */
const letters: Record<string, string> = {
  A: "062046 1434",
  C: "4130100105163645",
  E: "40000646 0333",
  H: "0006 4046 0343",
  K: "0006 400346",
  L: "000646",
  M: "0600234046",
  N: "06004640",
  P: "06003041423303",
  R: "06003041423303 2346",
  T: "0040 2026",
  U: "000516364540",
  W: "0016233640",
  X: "0046 4006",
  Y: "002340 2326",
  3: "01103041423313 334445361605",
  4: "36300444",
  6: "4020020516364544331304",
  7: "004016",
  9: "0626444130100102133342",
};

type Point = [x: number, y: number];
type Segment = [from: Point, to: Point];

export function newCaptchaCode(): string {
  const names = Object.keys(letters);
  return Array.from({ length: 4 }, () => names[randomInt(names.length)]).join("");
}

/** A picture of the code, turned, bent and crossed out, so that only pixels are left to read. */
export async function captchaPicture(code: string): Promise<string> {
  const [bendX, bendY] = [between(0, 6), between(0, 6)];
  const bent = ([x, y]: Point) => [x + 3 * Math.sin(y / 9 + bendX), y + 3 * Math.sin(x / 15 + bendY)];
  const path = (segments: Segment[], width: number) => {
    const lines = segments.map((segment) => `M${pointsAlong(segment).flatMap(bent).join(" ")}`);
    return `<path stroke-width="${width}" d="${lines.join("")}"/>`;
  };
  // Grey on nothing, so that the picture lies on any ground.
  const drawing = `<svg width="${WIDTH}" height="${HEIGHT}" fill="none" stroke="#464646" stroke-linecap="round">
${path([...code].flatMap(letterSegments), 4.8)}${path([noiseLine(), noiseLine()], 2)}</svg>`;
  const png = await sharp(Buffer.from(drawing)).png().toBuffer();
  return `data:image/png;base64,${png.toString("base64")}`;
}

function letterSegments(letter: string, position: number): Segment[] {
  const angle = between(-0.35, 0.35);
  const size = between(5.6, 6.8);
  const middle: Point = [27 + position * 38 + between(-3, 3), HEIGHT / 2 + between(-4, 4)];
  const place = (pair: string): Point => {
    const [x, y] = [(Number(pair[0]) - 2) * size, (Number(pair[1]) - 3) * size];
    return [
      middle[0] + x * Math.cos(angle) - y * Math.sin(angle),
      middle[1] + x * Math.sin(angle) + y * Math.cos(angle),
    ];
  };
  return (letters[letter] as string).split(" ").flatMap((stroke) => {
    const points = (stroke.match(/../g) as string[]).map(place);
    return points.slice(1).map((point, index): Segment => [points[index] as Point, point]);
  });
}

const noiseLine = (): Segment => [
  [between(0, 20), between(8, HEIGHT - 8)],
  [between(WIDTH - 20, WIDTH), between(8, HEIGHT - 8)],
];

/** Close enough together for a line through them to bend smoothly. */
function pointsAlong([[fromX, fromY], [toX, toY]]: Segment): Point[] {
  const steps = Math.ceil(Math.hypot(toX - fromX, toY - fromY) / 4);
  return Array.from({ length: steps + 1 }, (_, step) => [
    fromX + ((toX - fromX) * step) / steps,
    fromY + ((toY - fromY) * step) / steps,
  ]);
}

const between = (least: number, most: number) => least + (randomInt(10_000) / 10_000) * (most - least);
