import { expect, test } from 'vitest';
import { testTurns } from '../../../tests/support/test-turns.ts';

test('an agent that was archived and comes back still knows what it did', async () => {
  const { services, chat, say, next, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'Which animal?');
  const turn = await next();
  await turn.end('A whale.');
  services.agents.archive(ben);
  services.agents.restore(ben);

  say(room, 'And what does it eat?');
  const { history, input } = await next();
  expect(JSON.stringify([history, input])).toContain('Which animal?');
});
