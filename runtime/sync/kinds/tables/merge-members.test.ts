import { expect, test } from 'vitest';
import { databaseAt } from '../../../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../../../tests/support/insert-rows.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { currentSchema } from '../../../storage/data-file/schema-version.ts';
import { allMoves, type MemberMoves, mergeMembers } from './conversations.ts';

interface Pc extends MemberMoves {
  moves: number[];
}

/** As the chat's own store writes it. */
function move({ moves, joined_at, left_at }: Pc, at: number): Pc {
  if (left_at === null) return { moves, joined_at, left_at: at };
  return { moves: [...moves, joined_at, -left_at], joined_at: at, left_at: null };
}

// More of them with RUNS=20000.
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

test('a PC with an older version of the app takes nobody their former times in a chat', () => {
  const db = databaseAt(currentSchema);
  insertRows(db, 'conversations', { id: 'top' });
  const ann = { member_id: 'per_ann', kind: 'human', role: 'member', joined_at: 20, left_at: null };
  insertRows(db, 'members', { ...ann, conversation_id: 'top', moves: [5, -10] });
  expect(mergeMembers(db, 'top', [ann])).toBe(false);
  expect(mergeMembers(db, 'top', [{ ...ann, left_at: 30 }])).toBe(false);
  expect(mergeMembers(db, 'top', [{ ...ann, joined_at: 40 }])).toBe(false);
  expect(lookUp(db, 'SELECT member_id, joined_at, left_at, moves FROM members')).toEqual({
    per_ann: [40, null, [5, -10, 20, -30]],
  });
});
