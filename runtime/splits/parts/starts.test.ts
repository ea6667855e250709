import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { openWorkList } from '../../rpc/agents/open-work-list.ts';
import { benSplits } from '../splits.test-support.ts';
import { waitsForAccount, waitsForPlace } from './part-texts.ts';

const limit: Partial<EngineResult> = {
  stop: 'limit',
  error: { code: 'rate_limited', message: 'Usage limit.', retryAfterMs: 90 * minuteMs },
};

test('only as many parts run at once as the settings allow; the others say why they wait', async () => {
  const { services, origin, split, states, stored, next } = await benSplits();
  services.settings.update({ ai: { partsAtOnce: 2 } });
  const group = split(['A', 'B', 'C', 'D']);
  await origin.end('Go');
  const [a] = [await next(), await next()];
  expect(states(group)).toBe('running: running running queued queued');
  expect(stored(group).splits.map(({ error }) => error)).toEqual([undefined, undefined, waitsForPlace, waitsForPlace]);
  await a.end('Done');
  expect(states(group)).toBe('running: done running running queued');
  expect(stored(group).splits[2]?.error).toBeUndefined();
});

test('a part gets the one process of the origin that waits for it', async () => {
  const caps = { sessions: true, dynamicTools: true, ownTools: 'asks' as const };
  const { origin, split, states, next, waitFor, say, chat, ida, attempts } = await benSplits({
    env: { OSTREL_HEAVY_SLOTS: '1' },
    engine: { caps } as never,
  });
  say(chat([ida]), 'Ida, are you there?');
  const group = split(['A', 'B'], { wait: true });
  const call = waitFor(group);
  const first = await next();
  expect([states(group), attempts]).toEqual(['running: running queued', []]);
  await first.end('One');
  await (await next()).end('Two');
  expect(await call).toMatchObject({ ended: 'parts' });
  expect(attempts).toEqual([]);
  await origin.end('Both.');
  expect((await next()).text).toMatch(/Ida, are you there/);
});

test('a part whose account fails each time after paid steps has two tries', async () => {
  const { services, origin, split, states, attempts, pass } = await benSplits();
  const group = split(['A']);
  await origin.end('Go');
  const usage = { inputTokens: 9000, outputTokens: 50 };
  const failure = { stop: 'error', error: { code: 'unavailable', message: 'It is overloaded.' }, usage } as const;
  let tries = 0;
  for (let hours = 0; hours < 8; hours++) {
    for (const turn of attempts.splice(0)) {
      const isPart = services.runs.get(turn.runId)?.splitId !== undefined;
      if (isPart) tries++;
      await turn.end(isPart ? failure : '<idle/>');
    }
    await pass(60 * minuteMs);
  }
  expect([tries, states(group)]).toEqual([2, 'gathered: failed']);
});

test('a part whose account has reached its limit waits for one, and the attempt does not count', async () => {
  const { services, origin, split, states, stored, next, pass, attempts } = await benSplits();
  const group = split(['A', 'B']);
  await origin.end('Go');
  const [a, b] = [await next(), await next()];
  await a.end(limit);
  await b.end('Done');
  expect([states(group), stored(group).splits[0]]).toMatchObject([
    'running: queued done',
    { attempts: 0, error: waitsForAccount },
  ]);
  // It does not ask for one again and again.
  await settled();
  const route = vi.spyOn(services.router, 'route');
  for (const _ of [1, 2, 3]) await settled();
  expect(route).not.toHaveBeenCalled();
  await pass(80 * minuteMs);
  expect(attempts.map(({ text }) => text)).toEqual([]);
  await pass(15 * minuteMs);
  const texts = [await next(), await next()].map(({ text }) => text);
  expect(texts).toContainEqual(expect.stringMatching(/My part #1 of 2.*no account could run it/s));
});

test('a part that the app cut off runs again, and that does not count', async () => {
  const { services, origin, split, states, stored, next } = await benSplits();
  const group = split(['A']);
  await origin.end('Go');
  for (const run of [1, 2, 3]) {
    const { text } = await next();
    if (run > 1) expect(text).toContain('My last attempt on this part was cut off (the app restarted).');
    await services.dispatcher.stop();
    expect([states(group), stored(group).splits[0]?.attempts]).toEqual(['running: queued', 0]);
    services.dispatcher.start();
  }
});

test('a stopped part keeps its place until its turn has ended', async () => {
  const { services, origin, split, states, next } = await benSplits({ deaf: true });
  services.settings.update({ ai: { partsAtOnce: 1 } });
  const group = split(['A', 'B']);
  await origin.end('Go');
  const a = await next();
  services.splits.stop({ splitId: group.splits[0]!.id }, humanId);
  await settled();
  expect(states(group)).toBe('running: stopped queued');
  await a.end({ stop: 'interrupted' });
  expect(states(group)).toBe('running: stopped running');
  await (await next()).end('Done');
});

test('a part that is given another model while one is chosen for it runs on that', async () => {
  const { services, split, next } = await benSplits();
  const route = services.router.route.bind(services.router);
  const asked: unknown[] = [];
  vi.spyOn(services.router, 'route').mockImplementation((request) => {
    if (asked.push(request.split?.needs) === 1) services.splits.tune(splits[0]!.id, { model: 'strong' });
    return route(request);
  });
  const { splits } = split(['A'], { wait: true });
  await next();
  expect(asked).toEqual(['check', undefined]);
});

test.each(['it came', 'it was stopped'])(
  'a part waits for a new key, and its agent, its chat and the part say so until %s',
  async (end) => {
    const { services, ben, room, origin, split, stored, next } = await benSplits();
    const group = split(['A']);
    await origin.end('Go');
    const part = await next();
    for (const { id } of services.accounts.list())
      services.accounts.markLimited(id, services.clock.now() + 5 * minuteMs, { hold: { reason: 'key', since: 0 } });
    await part.end(limit);
    await settled();
    expect(stored(group).splits[0]).toMatchObject({
      status: 'queued',
      error: expect.stringMatching(/^No account can run it right now \(.* has no working API key\); it starts again/),
    });
    expect(openWorkList(services)).toMatchObject([{ agentId: ben, held: { cause: 'keyRefused' } }]);
    const told = () => services.chats.messages(room).filter(({ meta }) => meta.status);
    expect(told()).toMatchObject([
      { body: expect.stringMatching(/^Ben cannot go on yet\. .* has no working API key\./) },
    ]);

    if (end === 'it came') {
      for (const { id } of services.accounts.list()) services.accounts.tryAgain(id);
      await next();
    } else {
      services.splits.stop({ groupId: group.id }, humanId);
      await settled();
    }
    expect([told(), openWorkList(services)]).toEqual([[], []]);
  },
);
