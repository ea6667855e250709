import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

test.each([
  ['note of its own', 'leaves it now'],
  ['line of the person', 'tries again later'],
])('a %s that comes back with nothing done is told once: the agent %s', async (what, told) => {
  const { services, chat, say, next, pass, attempts, answers, heard, ben } = await testTurns();
  const notices = heard('notify');
  const room = chat([ben]);
  if (what === 'line of the person') say(room, 'Water the plants');
  else services.wakes.wake({ wokenBy: ownersWords, agentId: ben, reason: 'schedule', note: 'Water the plants' });
  for (let nth = 0; nth < 5; nth++) {
    const { runId } = await next();
    services.turns.runner.find((turn) => turn.runId === runId)?.cutOff('continue');
  }
  await pass(0);
  expect(attempts).toEqual([]);
  expect(notices).toMatchObject([{ title: 'Ben does not get on', body: expect.stringContaining(told) }]);

  say(room, 'Are you there?');
  await (await next()).end('Yes <idle/>');
  expect(answers(room)).toMatchObject([{ body: 'Yes' }]);
  await pass(hourMs);
  expect([attempts, services.wakes.list(ben)]).toEqual([[], []]);
});
