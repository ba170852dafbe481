import { randomInt } from "node:crypto";
import { crc32, deflateSync } from "node:zlib";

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
export function captchaPicture(code: string): string {
  const strokes = [...code].flatMap(letterSegments);
  const lines = [noiseLine(), noiseLine()];
  const [bendX, bendY] = [between(0, 6), between(0, 6)];
  const rows = Buffer.alloc(HEIGHT * (1 + WIDTH * 2));
  for (let y = 0; y < HEIGHT; y++) {
    for (let x = 0; x < WIDTH; x++) {
      const point: Point = [x + 3 * Math.sin(y / 9 + bendX), y + 3 * Math.sin(x / 15 + bendY)];
      const ink = Math.max(coverage(point, strokes, 2.4), coverage(point, lines, 1));
      rows.set([70, ink * 255], y * (1 + WIDTH * 2) + 1 + x * 2);
    }
  }
  return `data:image/png;base64,${png(rows).toString("base64")}`;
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

/** How much of a pixel the strokes cover, from 0 to 1. */
function coverage([x, y]: Point, segments: Segment[], radius: number): number {
  let nearest = Number.POSITIVE_INFINITY;
  for (const [[fromX, fromY], [toX, toY]] of segments) {
    const [dx, dy] = [toX - fromX, toY - fromY];
    const along = ((x - fromX) * dx + (y - fromY) * dy) / (dx * dx + dy * dy);
    const part = Math.min(1, Math.max(0, along));
    nearest = Math.min(nearest, Math.hypot(fromX + part * dx - x, fromY + part * dy - y));
  }
  return Math.min(1, Math.max(0, radius + 0.5 - nearest));
}

const between = (least: number, most: number) => least + (randomInt(10_000) / 10_000) * (most - least);

/** Grey with transparency, so that the picture lies on any ground. */
function png(rows: Buffer): Buffer {
  const header = Buffer.from([0, 0, 0, WIDTH, 0, 0, 0, HEIGHT, 8, 4, 0, 0, 0]);
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([
    signature,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  const ends = Buffer.alloc(8);
  ends.writeUInt32BE(data.length);
  ends.writeUInt32BE(crc32(content), 4);
  return Buffer.concat([ends.subarray(0, 4), content, ends.subarray(4)]);
}
