import { expect, test } from 'vitest';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { atOnce } from '../../../machine/in-turns.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { copiesOf, copyTest, mayBeCopyTest } from './copies.ts';

const words = `Straße Äpfel café Schlüssel neighbour Zebulon garden quokka INV-2024-0042 under the mat keeps "spare"
  ﬁnal Ｗide Kündigung company:key.md`.split(/\s+/);

test('the quick look at a stored text passes every copy, and few others', () => {
  const random = randomNumbers(4711);
  const text = (length: number) =>
    Array.from({ length }, () => words[random(words.length)]).join(random(2) ? ' ' : '\n');
  const seen = { copies: 0, others: 0, passed: 0 };
  for (let n = 0; n < 3000; n++) {
    const versions = [text(1 + random(9)), text(1 + random(9))].map((body) => ({
      id: 'company:key.md',
      title: text(1),
      body,
    }));
    const copies = atOnce(copiesOf(versions as KnowledgeItem[], []));
    const read = text(1 + random(12));
    const passes = mayBeCopyTest(copies)(JSON.stringify({ output: random(2) ? read : read.toUpperCase() }));
    if (copyTest(copies)(read)) expect([seen.copies++, passes, read, copies]).toMatchObject({ 1: true });
    else if (passes) seen.passed++;
    else seen.others++;
  }
  expect(seen.copies).toBeGreaterThan(300);
  expect(seen.others).toBeGreaterThan(5 * seen.passed);
});
