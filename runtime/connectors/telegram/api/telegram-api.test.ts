import { expect, test } from 'vitest';
import { refusal } from '../../../../fakes/fake-telegram.ts';
import { streamFetch } from '../../../net/outgoing/stream-fetch.ts';
import { fakeTelegram } from '../telegram.test-support.ts';
import { TelegramApi } from './telegram-api.ts';

test('every failure has a kind, and none of its words shows the token', async () => {
  const { telegram, url } = await fakeTelegram();
  const { token } = telegram;
  const { signal } = new AbortController();
  const call = (base = url) => new TelegramApi(base, streamFetch).getMe(token, signal).catch((error) => error);
  const cases: [Parameters<typeof refusal>, object][] = [
    [[404, `No bot ${token}`], { kind: 'unauthorized', detail: 'No bot •••' }],
    [[409], { kind: 'conflict', detail: 'HTTP 409' }],
    [[429, '', { retry_after: 3 }], { kind: 'rate_limited', retryAfterMs: 3000 }],
    [[429, '', { retry_after: -1 }], { kind: 'rate_limited', retryAfterMs: 1000 }],
    [[400, 'Bad Request: chat not found'], { kind: 'chat', migrateTo: undefined }],
    [[400, '', { migrate_to_chat_id: -100 }], { kind: 'chat', migrateTo: '-100' }],
    [[400, 'Bad Request: message is too long'], { kind: 'bad_request' }],
    [[502], { kind: 'server', message: 'Telegram had a problem.' }],
  ];
  for (const [answer, failure] of cases) {
    telegram.faults.getMe = [refusal(...answer)];
    expect(await call()).toMatchObject(failure);
  }
  telegram.faults.getMe = ['lost'];
  expect(await call()).toMatchObject({ kind: 'network' });
  const unusable = await call(`${url}:0`);
  expect(unusable).toMatchObject({ kind: 'network', detail: expect.stringContaining('Invalid URL') });
  expect(JSON.stringify([unusable, unusable.stack, unusable.cause ?? ''])).not.toContain(token);
});
