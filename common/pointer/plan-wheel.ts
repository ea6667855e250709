import { seededRandom } from './seeded-random.ts';

/** Between two notches of one stroke of the finger: by far most, some, few. */
const gaps = [16.7, 33.3, 50] as const;
const longestPauseMs = 150;

/** When a finger turns the wheel by each notch: strokes of several, with a pause before each stroke. */
export function planWheel(notches: number, { seed, pace }: { seed: number; pace: number }): number[] {
  const random = seededRandom(seed);
  const times: number[] = [];
  let t = 0;
  let leftInStroke = 0;
  for (let turned = 0; turned < notches; turned++) {
    if (leftInStroke-- > 0) {
      const drawn = random();
      t += gaps[drawn < 0.87 ? 0 : drawn < 0.97 ? 1 : 2] * (0.94 + 0.12 * random()) * pace;
    } else {
      t += longestPauseMs * (0.7 + 0.3 * random()) * pace;
      leftInStroke = 4 + Math.floor(20 * random());
    }
    times.push(Math.round(t));
  }
  return times;
}
