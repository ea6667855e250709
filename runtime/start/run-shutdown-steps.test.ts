import { expect, test } from 'vitest';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { runShutdownSteps } from './run-shutdown-steps.ts';

test('neither a failing nor a hanging step keeps the later ones from running', async () => {
  const log = memoryLog();
  const ran: string[] = [];
  const killChildren = async (msLeft: number) => {
    await new Promise((resolve) => setTimeout(resolve, 30));
    ran.push(msLeft < 10 ? 'children, in a hurry' : 'children');
  };
  await runShutdownSteps(
    [
      { name: 'fails', run: () => Promise.reject(new Error('no')) },
      { name: 'hangs', run: () => new Promise(() => {}) },
      { name: 'children', run: killChildren, mustFinish: true },
      { name: 'database', run: () => ran.push('database') },
    ],
    log,
    50,
  );
  expect(ran).toEqual(['children, in a hurry', 'database']);
  expect(log.entries.map(({ message, fields }) => [message, fields?.step])).toEqual([
    ['shutdown step failed', 'fails'],
    ['shutdown step cut short', 'hangs'],
  ]);
});
