import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { isRetryNote, retryNote } from '../retry-note.ts';
import { agentActivityLog } from './agent-activity-log.ts';
import { cutTexts, stopKinds, whyEnded } from './why-ended.ts';

test('the log pages back through all runs of an agent, and holds even one that is too large', async () => {
  const { db, runs } = await testServices();
  const sizes = [...Array<number>(17).fill(1), 401, 300, 200];
  for (const size of sizes) {
    const { id } = runs.start({ agentId: 'ben', trigger: 'message' });
    db.tx(() => Array.from({ length: size }, () => runs.item(id, { kind: 'note', data: {} })));
  }
  runs.start({ agentId: 'ben', trigger: 'split', splitId: 'part' });

  const pages = [agentActivityLog(db, 'ben', {}).onThisPc];
  while (pages[0]!.earlier) pages.unshift(agentActivityLog(db, 'ben', { before: pages[0]!.runs[0]!.id }).onThisPc);
  expect(pages.map(({ items }) => items.length)).toEqual([2, 15, 401, 300, 200]);
  expect(pages.flatMap((page) => page.runs)).toEqual(runs.listTopLevel('ben', 50).reverse());
});

test('a retry note is known as one, however long its title and its reason', () => {
  const long = 'word\n\n'.repeat(100);
  for (const cause of ['stall', 'error'] as const)
    expect(isRetryNote(retryNote({ cause, on: long, detail: long }))).toBe(true);
});

test('by its error alone, a run of any PC tells how it ended', () => {
  const texts = Object.entries(stopKinds).map(([kind, { text }]) => [kind, text] as const);
  const ends = [...Object.entries(cutTexts), ...texts];
  expect(ends.map(([, error]) => whyEnded({ error }))).toEqual(ends.map(([kind]) => kind));
});
