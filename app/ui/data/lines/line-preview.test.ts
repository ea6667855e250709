import { expect, test } from 'vitest';
import type { Agent } from '../../../../common/records/agent.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { sampleLine } from '../../../../tests/support/sample-line.ts';
import { agentList } from '../organisation.ts';
import { linePreview, lineSummary } from './line-preview.ts';

test.each([
  ['**bold** _slanted_ ~~gone~~ `code`', 'bold slanted gone code'],
  ['a snake_case_name and 2 * 3 * 4', 'a snake_case_name and 2 * 3 * 4'],
  ['# Title\n> quote\n* one\n- two', 'Title quote one - two'],
  ['see [the plan](https://x.test) ![pic](p.png) a|b', 'see the plan a b'],
  ['before\n```js\nhidden\n```\nafter\n```open', 'before after'],
  ['\\*kept\\* \\|', '*kept* |'],
  ['x'.repeat(200), `${'x'.repeat(139)}…`],
  ['| Item | Cost |\n|---|---:|\n| Rent | 900 |', 'Item Cost Rent 900'],
])('%j', (text, preview) => {
  expect(linePreview(text)).toBe(preview);
});

test.each([
  ['stopped', {}, 'Stopped'],
  ['failed', { error: 'The key is refused' }, 'The key is refused'],
  ['failed', { error: 'It broke.', nextTry: Date.now() - 1 }, 'It broke. It is tried again.'],
  ['failed', { error: 'It broke.', nextTry: Date.now() + dayMs }, /^It broke\. Next try \d+ \w+ \d\d:\d\d\.$/],
  ['failed', { error: 'It broke.', nextTry: Date.now() - 1 }, 'It broke.', 'archived'],
] as const)(
  'an answer that was %s before its first word shows so in the list of chats',
  (state, meta, text, authorId?: string) => {
    agentList.value = [{ id: 'archived', archivedAt: 1 } as Agent];
    const shown = lineSummary(sampleLine(1, { body: '', state, meta, ...(authorId && { authorId }) }), 120);
    expect(shown).toEqual(typeof text === 'string' ? text : expect.stringMatching(text));
  },
);
