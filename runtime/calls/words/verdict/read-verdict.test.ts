import { expect, test } from 'vitest';
import { readVerdict } from './read-verdict.ts';

const agents = [
  { id: '1.1.5', name: 'Ben' },
  { id: '1.1.6', name: 'Anna-Lena' },
];

test.each([
  [
    '- **Ben** (the books): yes – sends the <b>offer</b>\nAnna-Lena: no\nSummary: An offer',
    { '1.1.5': 'sends the offer' },
    'An offer',
  ],
  ['1.1.5: nein\n2. anna-lena – Ja', { '1.1.6': '' }, undefined],
  ['Ben: no\nAnna-Lena: no\n_Summary:_ Hello', {}, 'Hello'],
  ['Benno: yes – all of it', { '1.1.5': '' }, undefined],
  ['<silent/>', {}, undefined],
  [undefined, { '1.1.5': '' }, undefined],
])('after a call, %j sets these to work', (answer, acts, summary) => {
  const verdict = readVerdict(answer, agents, ['1.1.5']);
  expect([Object.fromEntries(verdict.acts), verdict.summary]).toEqual([acts, summary]);
});
