import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { followConnections } from '../../connectors/stopped/follow-connections.test-support.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { statusError } from '../../models/http/status-error.ts';

test('a key without credit is a to-do, rests while nobody asks, and is tried once by each new line of the person', async () => {
  const { services, chat, say, next, attempts, pass, ben, answers } = await testTurns();
  const { accounts, tasks } = services;
  for (const { id } of accounts.list()) accounts.update(id, { enabled: false });
  accounts.save(anAccount({ provider: 'compatible', auth: 'none', label: 'Work', baseUrl: 'https://work.example/v1' }));
  await services.catalog.refresh({ force: true });
  followConnections(services);
  const room = chat([ben]);
  const noCredit = { stop: 'limit', error: statusError(402) } as const;
  const todos = () => tasks.repo.list({}).map(({ title, status }) => `${status} ${title}`);

  say(room, 'Hello');
  await (await next()).end(noCredit);
  expect(todos()).toEqual(['open Top up Work']);
  await pass(hourMs);
  expect(attempts).toEqual([]);

  say(room, 'Are you there?');
  await (await next()).end(noCredit);
  await pass(hourMs);
  expect(attempts).toEqual([]);

  say(room, 'And now?');
  await (await next()).end('Yes <idle/>');
  expect(answers(room).map(({ body }) => body)).toEqual(['Yes']);
  expect(todos()).toEqual(['done Top up Work']);
});
