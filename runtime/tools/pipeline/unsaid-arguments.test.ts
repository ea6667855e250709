import { expect, test } from 'vitest';
import { remindTool } from '../../tasks/tools/remind-tool.ts';
import { unsaidArguments } from './unsaid-arguments.ts';

test('a person reads what the arguments mean, and of each of them', () => {
  const args = { seq: 5, chatId: 'Bakery', messageId: 'm1', doneWhen: 'Sold' };
  expect(unsaidArguments(remindTool, args, 'Save')).toBe('message: #5\nchat: Bakery\nmessageId: m1\ndone when: Sold');
});
