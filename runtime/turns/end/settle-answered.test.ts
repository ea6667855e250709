import { expect, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { ownersStop, settled, testTurns } from '../../../tests/support/test-turns.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

test.each(['fails', 'dies with the app', 'is cut off', 'is stopped'])(
  'an answer is final, though its turn %s over a line that came in behind it',
  async (end) => {
    const company = await testTurns({ engine: { steer: async () => true } });
    const { services, chat, say, next, pass, answers, ben } = company;
    const room = chat([ben]);
    say(room, 'What is the notice period?');
    const turn = await next();
    turn.onEvent({ type: 'text', delta: 'Three months.' });
    say(room, 'And her number?');
    await settled();
    turn.onEvent({ type: 'answered' });
    turn.onEvent({ type: 'tool_start', callId: 'a', name: 'knowledge.find', args: {}, own: false });
    expect(answers(room)).toMatchObject([{ state: 'final', body: 'Three months.' }]);

    if (end === 'fails') await turn.end({ stop: 'error', error: { code: 'internal', message: 'Odd.' } });
    else if (end === 'dies with the app') await company.crash();
    else if (end === 'is cut off') await company.restart();
    else await services.turns.cancelRun(turn.runId, ownersStop);
    await pass(10 * minuteMs);
    if (end === 'is stopped') {
      expect(company.attempts).toEqual([]);
      expect(answers(room)).toMatchObject([{ body: 'Three months.' }, { state: 'stopped', body: '' }]);
      return;
    }
    const again = await next();
    expect(again.text).toContain('And her number?');
    expect(again.text).not.toContain('notice period');
    await again.end('555 0134.');
    expect(answers(room).map(({ body }) => body)).toEqual(['Three months.', '555 0134.']);
    expect(company.attempts).toEqual([]);
  },
);

test('what came in behind an answer and was not handed in gets a turn of its own', async () => {
  let takes = true;
  const company = await testTurns({ engine: { steer: async () => takes } });
  const { services, chat, say, next, ben } = company;
  const room = chat([ben]);
  say(room, 'What is the notice period?');
  const turn = await next();
  turn.onEvent({ type: 'text', delta: 'Three months.' });
  const news = { note: 'The build failed.', coalesceKey: 'build', wokenBy: ownersWords };
  services.wakes.wake({ agentId: ben, conversationId: room, reason: 'child', ...news });
  say(room, 'And her number?');
  await settled();
  takes = false;
  say(room, 'And her address?');
  await settled();
  turn.onEvent({ type: 'answered' });
  turn.onEvent({ type: 'tool_start', callId: 'a', name: 'knowledge.find', args: {}, own: false });
  await turn.end('555 0134.');

  const again = await next();
  expect(again.text).toContain('The build failed.');
  expect(again.text).toContain('And her address?');
  expect(again.text).not.toContain('And her number?');
  await again.end('Hill Road 4.');
  expect(company.attempts).toEqual([]);
});
