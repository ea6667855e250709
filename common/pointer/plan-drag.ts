import { clamp } from '../clamp.ts';
import { eased } from './hand-moves.ts';
import { difficulty, pickAlike } from './pick-alike.ts';
import { seededRandom } from './seeded-random.ts';
import type { Point, TimedPoint } from './timed-point.ts';

const msPerBit = 454.767;
const longestMs = 8000;
const stepMs = 8;

/** Drags of the same hand as the moves: how slow against what distance and size let expect, the rest before, the rest after. */
const handDrags = (
  [
    [931.5, 86.9, 1.437, 176.6, 34.1],
    [875.8, 95.3, 1.976, 149.5, 6.9],
    [534.7, 81.4, 0.639, 290.8, 20.4],
    [636.5, 73.4, 0.671, 200.3, 54.8],
    [594.5, 91.6, 0.782, 231.4, 6.3],
    [525.7, 115.2, 0.905, 213.2, 16.9],
    [702.4, 88, 1.124, 187.9, 12.6],
    [811.3, 104.7, 0.866, 208.1, 18.3],
  ] as const
).map(([distance, size, slowness, holdMs, settleMs], index) => {
  const random = seededRandom(index + 1);
  const shape = { bow: 0.07 * (2 * random() - 1), haste: 0.75 + 0.35 * random() };
  return { distance, targetSize: size, slowness, holdMs, settleMs, ...shape };
});

type HandDrag = (typeof handDrags)[number];

interface Drag {
  seed: number;
  pace: number;
  /** Of the place where it lets go, in pixels. */
  targetSize?: number;
}

/** What a hand does between press and release: it rests, draws without going back, and rests again. */
export function planDrag(from: Point, to: Point, { seed, pace, targetSize = 24 }: Drag): TimedPoint[] {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const distance = Math.hypot(dx, dy);
  if (!(distance >= 1)) return [{ ...to, t: 0 }];

  const random = seededRandom(seed);
  const alike = { distance, targetSize, lengths: 0.5, efforts: 0.85 };
  const first = pickAlike(handDrags, alike, random());
  const second = pickAlike(handDrags, alike, random(), first);
  const share = random() < 0.7 ? 0 : 0.5 * random();
  const blend = (read: (drag: HandDrag) => number) => read(first) + share * (read(second) - read(first));
  const near = Math.min(1, Math.sqrt(distance / 80));
  const hold = near * blend((drag) => drag.holdMs);
  const move = msPerBit * difficulty(distance, targetSize) * Math.exp(blend(({ slowness }) => Math.log(slowness)));
  const total = hold + move + near * blend((drag) => drag.settleMs);

  const factor = Math.min(clamp(pace, 0.25, 4), longestMs / total);
  const start = Math.round(hold * factor);
  const arrival = Math.max(start + 1, Math.round((hold + move) * factor));
  const end = Math.max(arrival, Math.round(total * factor));
  const path = [{ ...from, t: start }];
  for (let t = start + stepMs; t < arrival; t += stepMs) {
    const part = (t - start) / (arrival - start);
    const along = blend(({ haste }) => eased(part ** haste));
    const aside = blend(({ bow }) => bow * Math.sin(Math.PI * part));
    path.push({ x: from.x + dx * along - dy * aside, y: from.y + dy * along + dx * aside, t });
  }
  return [...path, { ...to, t: arrival }, ...(end > arrival ? [{ ...to, t: end }] : [])];
}
