import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { ErrorData } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Account } from '../../../common/records/account.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import type { EngineRequest, EngineResult } from '../../engines/contract/engine-request.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { keyEnded } from '../../models/accounts/keys/watch-key.ts';
import { noRouteOf } from '../route/no-route.ts';
import { RouteChooser } from '../route/route-chooser.ts';

const minute = minuteMs;
const failing = (error: ErrorData): Partial<EngineResult> => ({ stop: 'error', error });

/** The demo account is switched off; these serve its model in their order. */
async function withAccounts(...accounts: Partial<Account>[]) {
  const company = await testTurns();
  const { services } = company;
  for (const { id } of services.accounts.list()) services.accounts.update(id, { enabled: false });
  for (const [priority, fields] of accounts.entries()) {
    const baseUrl = 'https://models.example/v1';
    services.accounts.save(anAccount({ provider: 'compatible', auth: 'none', baseUrl, priority, ...fields }));
  }
  await services.catalog.refresh({ force: true });
  const room = company.chat([company.ben]);
  return { ...company, room };
}

test.each<[string, ErrorData, string, string]>([
  ['a limit', { code: 'rate_limited', message: 'Limit.' }, 'second', 'cooling'],
  ['a hosted 500', { code: 'internal', message: 'The model request failed (HTTP 500).' }, 'second', 'cooling'],
  ['a time-out', { code: 'timeout', message: 'Slow.' }, 'second', 'ok'],
  ['a payment problem', { code: 'unavailable', message: 'Pay.', details: { billing: true } }, 'second', 'disabled'],
  [
    'a request too large for its plan',
    { code: 'unavailable', message: 'No.', details: { request: true } },
    'second',
    'ok',
  ],
  ['a bad request', { code: 'bad_request', message: 'No.' }, 'none', 'ok'],
  ['a fault of the set-up', { code: 'unavailable', message: 'No.', details: { setup: true } }, 'none', 'ok'],
  ['the only model declining', { code: 'unavailable', message: 'No.', details: { declined: true } }, 'none', 'ok'],
])('after %s', async (_, error, goesOnAt, state) => {
  const { services, room, say, next, attempts } = await withAccounts({ id: 'first' }, { id: 'second' });
  say(room, 'Hello');
  await (await next()).end(failing(error));
  expect([attempts[0]?.account.id ?? 'none', services.accounts.get('first')?.state]).toEqual([goesOnAt, state]);
});

test('a turn whose account got another server meanwhile goes on there, and the account is not to blame', async () => {
  const { services, room, say, next } = await withAccounts({ id: 'first' }, { id: 'second' });
  say(room, 'Hello');
  const before = await next();
  const baseUrl = 'https://new.example/v1';
  services.accounts.save({ ...before.account, baseUrl });
  await before.end(failing(keyEnded('changed').toData()));
  expect((await next()).account).toMatchObject({ id: 'first', baseUrl });
  expect(services.accounts.get('first')?.coolingUntil).toBeUndefined();
});

test('what was said before an account failed is part of the answer that the next one ends', async () => {
  const { room, say, next, answers } = await withAccounts({ id: 'first' }, { id: 'second' });
  say(room, 'What is the notice period?');
  const first = await next();
  first.onEvent({ type: 'text', delta: 'Three months.' });
  first.onEvent({ type: 'tool_start', callId: 'a', name: 'memory.write', args: {}, own: false });
  await first.end(failing({ code: 'timeout', message: 'Slow.' }));
  await (await next()).end('I noted it.');
  expect(answers(room).map(({ body }) => body)).toEqual(['Three months.\n\nI noted it.']);
});

test('accounts that fail and are never marked get one try each time, ever further apart, until one answers', async () => {
  const { room, say, next, pass, attempts, answers } = await withAccounts({ id: 'first' }, { id: 'second' });
  say(room, 'Hello');
  for (const minutes of [1, 2, 4, 8, 16, 30, 30]) {
    const wait = minutes * minute;
    for (const _ of ['first', 'second']) await (await next()).end(failing({ code: 'timeout', message: 'Slow.' }));
    await pass(wait - 1);
    expect(attempts).toEqual([]);
    await pass(1);
  }
  await (await next()).end('Hi');
  expect(answers(room)).toMatchObject([{ body: 'Hi' }]);
});

test.each<[string, ErrorData, (nth: number) => string, boolean]>([
  ['only rewrote a file', { code: 'internal', message: 'The model request failed (HTTP 500).' }, () => 'a.md', false],
  [
    'got on each time',
    { code: 'internal', message: 'The model request failed (HTTP 500).' },
    (nth) => `${nth}.md`,
    true,
  ],
  ['ended at a limit', { code: 'rate_limited', message: 'Limit.' }, () => 'a.md', true],
])('work that %s before its account failed, after paid steps', async (_, error, file, goesOn) => {
  const { room, say, next, pass, attempts } = await withAccounts({ id: 'only' });
  say(room, 'Hello');
  await settled();
  let nth = 0;
  for (let halfHours = 0; halfHours < 24; halfHours++) {
    if (attempts.length > 0) {
      const turn = await next();
      await turn.callTool('files.write', { path: file(nth++), content: 'Hi' }, 'a');
      turn.onEvent({ type: 'tool_start', callId: 'a', name: 'files.write', args: {}, own: false });
      await turn.end(failing(error));
    }
    await pass(30 * minute);
  }
  expect(nth > 20).toBe(goesOn);
});

test.each<[string, number, (turn: EngineRequest, note: (data: JsonObject) => void) => Partial<EngineResult>]>([
  [
    'is cut off for its silence',
    2,
    (_, note) => {
      note({ stalled: 600 });
      return failing({ code: 'timeout', message: 'Quiet.', details: { quietMs: 10 * minute } });
    },
  ],
  [
    'repeats a failing call',
    1,
    ({ onEvent }) => {
      for (const callId of 'abcde') {
        onEvent({ type: 'tool_start', callId, name: 'files.read', args: { path: 'gone' }, own: false });
        onEvent({ type: 'tool_end', callId, ok: false });
      }
      return { text: 'Never read' };
    },
  ],
])('a model that %s is asked %i times, and then the person', async (_, tries, play) => {
  const { services, room, say, pass, attempts, answers } = await withAccounts({ id: 'only' });
  say(room, 'Hello');
  await settled();
  let nth = 0;
  for (let hours = 0; hours < 24; hours++) {
    for (const turn of attempts.splice(0)) {
      nth++;
      const note = (data: JsonObject) => void services.runs.item(turn.runId, { kind: 'note', data });
      await turn.end(play(turn, note));
    }
    await pass(hourMs);
  }
  expect([nth, answers(room).map(({ state }) => state)]).toEqual([tries, ['failed']]);
});

test.each(['Retry', 'a new line'])('%s does not wait for an account that rests after a failure', async (way) => {
  const { services, room, say, next, attempts, answers } = await withAccounts({ id: 'only' });
  say(room, 'Hello');
  await (await next()).end(failing({ code: 'internal', message: 'The model request failed (HTTP 500).' }));
  expect([services.accounts.get('only')?.state, attempts]).toEqual(['cooling', []]);
  if (way === 'Retry') callMethod(services, 'messages.retry', { messageId: answers(room)[0]?.id });
  else say(room, 'And now?');
  await (await next()).end('Hi');
  expect(answers(room).at(-1)).toMatchObject({ body: 'Hi' });
});

test('a workspace that was deleted is made anew, and where that fails the account is not to blame', async () => {
  const { services, room, say, next, answers } = await withAccounts({ id: 'only' });
  const { workspace } = services.paths;
  rmSync(workspace, { recursive: true });
  say(room, 'Hello');
  const attempt = await next();
  expect(existsSync(attempt.cwd)).toBe(true);
  await attempt.end('Hi <idle/>');

  rmSync(workspace, { recursive: true });
  writeFileSync(workspace, '');
  say(room, 'Still there?');
  await settled();
  expect(answers(room).at(-1)?.meta.error).toContain('is missing. Put it back');
  expect(services.accounts.get('only')?.state).toBe('ok');
});

test('a limit rests the twins of a key too, and the work waits as long as it asks', async () => {
  const key = { secretId: 'shared' };
  const { room, say, next, pass, attempts, answers } = await withAccounts({ id: 'a', ...key }, { id: 'b', ...key });
  say(room, 'Hello');
  await (await next()).end(failing({ code: 'rate_limited', message: 'Limit.', retryAfterMs: 10 * minute }));
  await pass(9 * minute);
  expect(attempts).toEqual([]);
  await pass(minute);
  const retry = await next();
  expect(retry.text).toMatch(/usage limit.*Hello/s);
  await retry.end('Hi');
  expect(answers(room)).toMatchObject([{ body: 'Hi' }]);
});

test('each attempt is booked once, also when the end of the turn cannot be stored', async () => {
  const { services, room, say, next } = await withAccounts({ id: 'a', auth: 'api_key' }, { id: 'b', auth: 'api_key' });
  services.settings.update({ routing: { allowPaidFallback: true } });
  const usage = (costUsd: number) => ({ inputTokens: 10, outputTokens: 1, costUsd });
  say(room, 'Hello');
  await (await next()).end({ ...failing({ code: 'timeout', message: 'Slow.' }), usage: usage(0.25) });
  const second = await next();
  vi.spyOn(services.runs, 'end').mockImplementationOnce(() => JSON.parse('{'));
  await second.end({ text: 'Hi', usage: usage(0.5) });
  expect(
    services.spend
      .list()
      .map(({ amount }) => amount)
      .sort(),
  ).toEqual([0.25, 0.5]);
  expect(services.runs.get(second.runId)).toMatchObject({ inputTokens: 20, costUsd: 0.75, costBasis: 'reported' });
});

test('a crash loses nothing of what the steps before it cost', async () => {
  const { services, room, say, next, crash } = await withAccounts({ id: 'a', auth: 'api_key' });
  services.settings.update({ routing: { allowPaidFallback: true } });
  const spent = (costUsd: number) => ({ type: 'spent', usage: { inputTokens: 10, outputTokens: 1, costUsd } }) as const;
  say(room, 'Hello');
  const first = await next();
  for (const sum of [0.5, 1.25]) first.onEvent(spent(sum));
  expect(services.spend.list()).toEqual([]);
  await crash();
  const second = await next();
  second.onEvent(spent(0.25));
  await second.end({ text: 'Hi', usage: spent(0.5).usage });
  await crash();
  const booked = services.spend.list().map(({ amount, ref }) => `${ref} ${amount}`);
  expect(booked.sort()).toEqual([`${first.runId} 1.25`, `${second.runId} 0.5`].sort());
  expect(services.runs.get(first.runId)).toMatchObject({ inputTokens: 10, costUsd: 1.25 });
});

test('an account that is switched off during a turn gets no further request', async () => {
  const { services, room, say, next } = await withAccounts({ id: 'first' });
  say(room, 'Hello');
  const turn = await next();
  services.accounts.update('first', { enabled: false });
  expect(turn.beforeDispatch).toThrow('switched off');
});

test('a reading that shows paid extra usage cuts the attempt', async () => {
  const { services, room, say, next } = await withAccounts({ id: 'plan', auth: 'cli' });
  say(room, 'Hello');
  const turn = await next();
  const now = services.clock.now();
  turn.onEvent({ type: 'limits', limits: { windows: [], readAt: now, overageUntil: now + hourMs } });
  await settled();
  expect(services.runs.get(turn.runId)?.error).toMatch(/^Paid use is off/);
});

test('work that only a check can free has the account checked, and not again and again', async () => {
  const { services, room, say, next, pass, ben } = await withAccounts({ id: 'server' });
  const server = services.accounts.require('server');
  const answers = ['unreachable', 'ok'] as const;
  const checkNow = vi.spyOn(services.accounts, 'checkNow').mockImplementation(async () => {
    services.accounts.save({ ...server, state: answers[checkNow.mock.calls.length - 1] ?? 'ok' });
  });
  services.accounts.markUnavailable('server', 'unreachable');
  say(room, 'Hello');
  await settled();
  expect(checkNow).toHaveBeenCalledOnce();
  expect(services.dispatcher.heldWork(ben)).toMatchObject({ cause: 'offline', name: server.label });
  expect(services.chats.messages(room).at(-1)?.body).toBe(
    'Ben cannot answer yet. Work cannot be reached. Your message waits until a model can run it.',
  );
  await pass(minute);
  await services.catalog.flush();
  expect((await next()).text).toContain('Hello');
  expect(services.chats.messages(room)).toMatchObject([{ body: 'Hello' }]);
});

test("a person's new line has refused models asked once more, also where older work of the agent waits", async () => {
  const { services, room, say, next, attempts, pass, chat, ben } = await withAccounts({ id: 'server' });
  const refuseAll = () => {
    for (const { model } of services.catalog.list())
      services.catalog.hearRefusal(services.accounts.require('server'), model, { details: { refused: 'No memory' } });
  };
  refuseAll();
  say(room, 'Hello');
  const { end } = await next();
  refuseAll();
  await end(failing({ code: 'internal', message: 'No.' }));
  await pass(minute);
  expect(attempts).toEqual([]);
  say(chat([ben]), 'Are you there?');
  await next();
});

test('a server that was started since the last line is asked at once', async () => {
  const { services, room, say, next, attempts } = await withAccounts({ id: 'server' });
  const server = services.accounts.require('server');
  const answers = ['unreachable', 'ok'] as const;
  const check = vi.spyOn(services.accounts.monitor, 'checkNow').mockImplementation(async () => {
    services.accounts.save({ ...server, state: answers[check.mock.calls.length - 1] ?? 'ok' });
  });
  services.accounts.markUnavailable('server', 'unreachable');
  say(room, 'Hello');
  await settled();
  expect([check.mock.calls.length, attempts.length]).toEqual([1, 0]);
  services.clock.advance(10_000);
  say(room, 'Now?');
  expect((await next()).text).toContain('Now?');
});

test.each([
  ['127.0.0.1', undefined],
  ['10.0.0.7', '10.0.0.7'],
])('a silent server at %s is to be started on %s', async (address, host) => {
  const baseUrl = `http://${address}:11434/v1`;
  const { services } = await withAccounts({ provider: 'ollama', auth: 'local', baseUrl, state: 'unreachable' });
  const { cause, ...more } = noRouteOf(services, { code: 'unavailable', message: 'No.' });
  expect([cause, more.host]).toEqual(['notRunning', host]);
});

test('a plan whose reading ran out with its window is read again before its work is held', async () => {
  const { services, ben } = await testTurns();
  const now = services.clock.now();
  const limits = { windows: [{ name: '5h', windowMinutes: 300, usedPercent: 100, resetsAt: now - 1 }], readAt: 0 };
  for (const { id } of services.accounts.list()) services.accounts.update(id, { enabled: false });
  services.accounts.save(anAccount({ id: 'plan', provider: 'claude', auth: 'cli', limits }));
  const checkNow = vi.spyOn(services.accounts, 'checkNow').mockResolvedValue();
  await new RouteChooser(services).choose({ agent: services.agents.require(ben), mode: services.modes.get('general') });
  expect(checkNow).toHaveBeenCalledWith('plan');
});
