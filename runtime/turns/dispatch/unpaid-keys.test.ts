import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { followConnections } from '../../connectors/stopped/follow-connections.test-support.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { errorFromResponse } from '../../models/http/error-from-response.ts';

test.each([
  ['without credit', 402, {}, 'Top up Work'],
  [
    'at its spending limit',
    403,
    { error: { message: 'Key limit exceeded (total limit).' } },
    'Raise the spending limit of Work',
  ],
])(
  'a key %s is a to-do, rests while nobody asks, and is tried once by each new line of the person',
  async (_, status, body, title) => {
    const { services, chat, say, next, attempts, pass, ben, answers } = await testTurns();
    const { accounts, tasks } = services;
    for (const { id } of accounts.list()) accounts.update(id, { enabled: false });
    accounts.save(
      anAccount({ provider: 'compatible', auth: 'none', label: 'Work', baseUrl: 'https://work.example/v1' }),
    );
    await services.catalog.refresh({ force: true });
    followConnections(services);
    const room = chat([ben]);
    const noCredit = { stop: 'limit', error: await errorFromResponse(Response.json(body, { status })) } as const;
    const todos = () => tasks.repo.list({}).map(({ title, status }) => `${status} ${title}`);

    say(room, 'Hello');
    await (await next()).end(noCredit);
    expect(todos()).toEqual([`open ${title}`]);
    await pass(hourMs);
    expect(attempts).toEqual([]);

    say(room, 'Are you there?');
    await (await next()).end(noCredit);
    await pass(hourMs);
    expect(attempts).toEqual([]);

    say(room, 'And now?');
    await (await next()).end('Yes <idle/>');
    expect(answers(room).map(({ body }) => body)).toEqual(['Yes']);
    expect(todos()).toEqual([`done ${title}`]);
  },
);
