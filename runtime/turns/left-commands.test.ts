import { expect, test } from 'vitest';
import type { ProcessLease } from '../../machine/processes/process-lease.ts';
import { testTurns } from '../../tests/support/test-turns.ts';
import { LeftProcess } from '../engines/claude/turn/left-process.ts';

/** The agent has started two commands, and has answered. */
async function leftRunning() {
  const company = await testTurns();
  const { chat, say, next, ben } = company;
  const room = chat([ben]);
  say(room, 'Start the server and the tests');
  const turn = await next();
  let die = () => {};
  const exited = new Promise<undefined>((resolve) => {
    die = () => resolve(undefined);
  });
  const running = new Map([
    ['a', 'Dev server'],
    ['b', 'Tests'],
  ]);
  const left = new LeftProcess({ exited } as Partial<ProcessLease> as ProcessLease, running);
  await turn.end({ text: 'Both run.', left });
  const { runId } = turn;
  return { ...company, runId, left, die };
}

test('the end of the program that ran them ends them all, and is told once', async () => {
  const { services, runId, next, die, restart, attempts } = await leftRunning();
  expect(services.turns.left.has(runId)).toBe(true);
  die();
  const again = await next();
  expect(again.text).toMatch(/"Dev server".*"Tests"/s);
  expect(services.turns.left.has(runId)).toBe(false);
  await again.end('They have ended.');
  await restart();
  expect(attempts).toEqual([]);
});

test('one that has ended is not told again at the next start, and the others are, whatever fails meanwhile', async () => {
  const { services, next, left, crash, attempts } = await leftRunning();
  left.take({ subtype: 'task_notification', task_id: 'b', summary: 'The tests pass' });
  await (await next()).end('They pass.');

  const { wake } = services.wakes;
  services.wakes.wake = () => {
    throw new Error('killed');
  };
  await crash();
  services.wakes.wake = wake;
  expect(attempts).toEqual([]);
  await crash();
  const { text } = await next();
  expect(text).toContain('"Dev server"');
  expect(text).not.toContain('"Tests"');
});
