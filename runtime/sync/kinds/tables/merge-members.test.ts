import { expect, test } from 'vitest';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { allMoves, type Moves } from './merge-members.ts';

interface Pc extends Moves {
  moves: number[];
}

/** As the chat's own store writes it. */
function move({ moves, joined_at, left_at }: Pc, at: number): Pc {
  if (left_at === null) return { moves, joined_at, left_at: at };
  return { moves: [...moves, joined_at, -left_at], joined_at: at, left_at: null };
}

// More of them with RUNS=100000.
test('of three PCs that meet in any order each knows who was in a chat when, by the last move on any of them', () => {
  for (let seed = 1; seed <= Number(process.env.RUNS ?? 2000); seed++) {
    const random = randomNumbers(seed);
    const pcs: Pc[] = [0, 1, 2].map(() => ({ joined_at: 1, left_at: null, moves: [] }));
    const story: number[] = [1];
    const meet = (a: number, b: number) => {
      // The answer goes back.
      pcs[a] = allMoves(pcs[a]!, pcs[b]!);
      pcs[b] = allMoves(pcs[b]!, pcs[a]!);
      expect(pcs[b]).toEqual(pcs[a]);
    };
    for (let at = 10; at < 200; at += 10) {
      const which = random(3);
      if (random(3) === 0) meet(which, (which + 1) % 3);
      else {
        pcs[which] = move(pcs[which]!, at);
        story.push(pcs[which]!.left_at === null ? at : -at);
      }
    }
    for (const [a, b] of [
      [0, 1],
      [1, 2],
      [0, 2],
    ] as const)
      meet(a, b);
    for (const { moves, joined_at, left_at } of pcs) {
      const all = [...moves, joined_at, ...(left_at === null ? [] : [-left_at])];
      expect(
        all.sort((a, b) => Math.abs(a) - Math.abs(b)),
        `${seed}`,
      ).toEqual(story);
    }
  }
});
