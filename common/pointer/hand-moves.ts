import { once } from '../once.ts';
import { seededRandom } from './seeded-random.ts';

/** Sample i of a move stands at the fraction (i / 47)² of its time, so they lie dense at its start. */
export const samplesOfMove = 48;

/** One way in which a hand goes to a target. */
export interface HandMove {
  distance: number;
  targetSize: number;
  /** How long it took, as a part of what its distance and target size let expect. */
  slowness: number;
  /** How far along the line to the target; above 1 beyond it. */
  along: readonly number[];
  /** How far beside that line, as a part of the distance. */
  aside: readonly number[];
}

/** Distance, target size and slowness of the moves of one person's hand. */
const measured = [
  [859.4, 72, 1.32],
  [714.2, 44.8, 0.875],
  [349.8, 93.6, 0.44],
  [444.1, 85.3, 0.573],
  [99.9, 37.5, 0.65],
  [627.4, 77.7, 0.831],
  [524.5, 23.6, 0.751],
  [150.6, 26.7, 0.861],
  [475.6, 103.7, 0.557],
  [198, 92.6, 0.497],
  [375.4, 109.7, 1.243],
  [81.8, 49.5, 0.468],
  [207.5, 69.8, 2.337],
  [353.3, 26.3, 0.584],
  [574.5, 99.9, 1.719],
  [619.5, 26.5, 1.117],
  [146.6, 96.8, 1.106],
  [435.7, 99.5, 1.099],
  [106.2, 33.5, 0.968],
  [610, 69.1, 0.949],
  [419.5, 50.5, 1.781],
  [306.2, 74.2, 0.929],
  [341.7, 41.2, 0.93],
  [212.1, 101.2, 0.668],
  [99.3, 76.5, 1.977],
  [211.6, 45.6, 1.288],
  [757.6, 84.2, 1.837],
  [736.5, 28.6, 0.878],
  [919, 65.4, 1.275],
  [854.8, 50.2, 1.036],
  [499.1, 88.1, 2.041],
  [261.8, 34.5, 1.485],
  [351.1, 101, 0.93],
  [929.8, 43.8, 0.633],
  [770.6, 89.5, 0.702],
] as const;

export const handMoves = once((): readonly HandMove[] =>
  measured.map(([distance, targetSize, slowness], index) => ({
    distance,
    targetSize,
    slowness,
    ...shapeOfMove(slowness, seededRandom(index + 1)),
  })),
);

/** A first reach that ends short of the target or beyond it, a rest, and a correction; slow moves rest longer. */
function shapeOfMove(slowness: number, random: () => number): Pick<HandMove, 'along' | 'aside'> {
  const reach = 0.8 + 0.35 * random();
  const reached = Math.min(0.85, (0.45 + 0.2 * random()) / Math.max(0.75, Math.sqrt(slowness)));
  const corrects = reached + (0.9 - reached) * 0.6 * random();
  const bow = (random() - 0.4) * 0.3;
  const sway = (random() - 0.5) * 0.06;

  const samples = Array.from({ length: samplesOfMove }, (_, index) => {
    const time = (index / (samplesOfMove - 1)) ** 2;
    const along = reach * eased(time / reached) + (1 - reach) * eased((time - corrects) / (1 - corrects));
    const aside = bow * Math.sin(Math.PI * eased(time / corrects)) + sway * Math.sin(2 * Math.PI * time);
    return { along, aside };
  });
  return { along: samples.map(({ along }) => along), aside: samples.map(({ aside }) => aside) };
}

/** From 0 to 1 without a jerk at either end. */
export function eased(part: number): number {
  const q = Math.min(1, Math.max(0, part));
  return q ** 3 * (10 - 15 * q + 6 * q * q);
}
