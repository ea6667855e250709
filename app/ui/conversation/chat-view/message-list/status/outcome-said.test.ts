import { expect, test } from 'vitest';
import { isOutcomeSaid } from './outcome-said.ts';

const summary = 'The table is booked for Friday at 7 pm.';
const told = 'agent: I booked the table for Friday at 7 pm, by the window.';

test.each([
  ['nothing but the outcome', ['done'], false],
  ['the agent tells it', ['done', told], true],
  ['the agent told it before, and the person says thanks', [told, 'done', 'human: Thank you'], true],
  ['the agent points at it', ['done', 'agent: See the result.'], false],
  ['the agent only asked', ['agent: For which day and hour shall I book the table?', 'human: Friday, 7', 'done'], false],
])('the outcome of a task is said in its room: %s', (_, said, expected) => {
  const lines = said.map((line, index) => {
    const [by = '', body = ''] = line.split(': ');
    if (by === 'done') return { id: by, authorId: 'agent', authorKind: 'agent', kind: 'status', body } as const;
    return { id: `${index}`, authorId: by, authorKind: by as 'agent' | 'human', kind: 'text', body } as const;
  });
  expect(isOutcomeSaid(summary, lines, { id: 'done', authorId: 'agent' })).toBe(expected);
});
