import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { ownersStop, settled, testTurns } from '../../../tests/support/test-turns.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { EngineSessionStore, supersededSessions } from '../../storage/runs/engine-session-store.ts';
import { dropAgentSessions, forgetSessionsWhenIdle } from './drop-sessions.ts';
import { withOwnCost } from './open-kept-session.ts';
import { goOnNote } from './repeated-input.ts';
import { sessionBoundary } from './session-boundary.ts';

/** Mara after one turn in the session "s1". */
async function inSession(engine: Partial<Engine> = {}, first: Partial<EngineResult> = {}) {
  const company = await testTurns({ engine });
  const { services, mara } = company;
  const room = company.chat([mara]);
  const ask = (body: string) => {
    company.say(room, body);
    return company.next();
  };
  const opening = await ask('I am Dana');
  await opening.end({ text: 'Hello <idle/>', session: { ref: 's1', generation: 1 }, ...first });
  const stored = () => new EngineSessionStore(services.db).get(mara, 'main', 'fake');
  const fold = () => services.ledger.mark(mara, 'main', [{ itemId: 'a2', state: 'hidden', by: 'fold', reason: '' }]);
  return { ...company, ask, opening, stored, fold };
}

test('a session goes on with the prompt it began with, reads of changes once, and books its own cost', async () => {
  const usage = (costUsd: number) => ({ inputTokens: 1, outputTokens: 1, costUsd });
  const { services, mara, ask, opening, stored } = await inSession({}, { usage: usage(2) });
  expect(sessionBoundary(services, mara, 'main').at).toBe(false);
  services.agents.update(mara, { name: 'Marta' });

  const second = await ask('Again');
  expect(second).toMatchObject({ session: { ref: 's1' }, input: [{}], system: { stable: opening.system.stable } });
  expect(second.system.volatile).toMatch(/^Parts of my standing text changed.*\nnow: .*Marta/s);
  await second.end({ text: '<idle/>', usage: usage(5) });
  expect(stored()?.costTotal).toEqual({ ref: 's1', usd: 5 });

  const third = await ask('Once more');
  expect(third.system.volatile).not.toContain('standing text');
  expect(third.system.volatile.length).toBeLessThan(opening.system.volatile.length);
  await third.end('<idle/>');
  services.clock.advance(hourMs + 1);
  expect(sessionBoundary(services, mara, 'main').at).toBe(true);
});

test('what a context was told to be lacking is lacking until it is there, though nothing names it any more', async () => {
  const { services, mara, ask } = await inSession();
  const reader = { key: 'reader', name: 'Reader', description: 'Reads', instructions: 'Read.' };
  services.modes.save({ ...reader, tools: ['files.*'] });
  services.agents.update(mara, { mode: 'reader' }, humanId);
  services.tasks.repo.insert(sampleTask('t1', { title: 'Sweep by memory.read', assigneeId: mara }));
  const toldIn = async (line: string) => {
    const { system, end } = await ask(line);
    await end('<idle/>');
    return system.volatile.match(/.*Tools that I lack/g);
  };
  expect(await toldIn('Go on')).toEqual(['## Tools that I lack']);
  services.tasks.repo.delete('t1');
  expect(await toldIn('And now?')).toBeNull();
  services.modes.save({ ...reader, tools: ['*'] });
  expect(await toldIn('And now?')).toEqual(['No longer current: Tools that I lack']);
});

test.each([
  ['fold', {}, {}],
  ['context', {}, { contextTokens: 9000, contextWindow: 8000 }],
  ['managed-shell', { managedResume: async () => false }, {}],
])('a session is renewed from the record: %s', async (why, engine, first) => {
  const { services, ask, fold } = await inSession(engine, first);
  if (why === 'fold') fold();
  const { session, input, runId } = await ask('Who am I?');
  expect(session).toBeUndefined();
  expect(input[0]).toMatchObject({ text: expect.stringMatching(/^My context so far.*I am Dana.*What is new:$/s) });
  expect(JSON.stringify(input).includes('(me) Hello')).toBe(why !== 'fold');
  expect(services.runs.items(runId).map(({ data }) => data.sessionRenewed)).toContain(why);
});

test('an engine that can rebuild gets the items; when that session fails, the turn runs once more from the text', async () => {
  const rebuild = vi.fn<NonNullable<Engine['rebuild']>>(async ({ generation }) => ({
    ref: 's2',
    generation,
    items: 1,
  }));
  const { ask, next, fold } = await inSession({ caps: { sessions: true, rebuild: true }, rebuild });
  fold();
  const rebuilt = await ask('Who am I?');
  expect(rebuilt.session).toMatchObject({ ref: 's2', generation: 2 });
  expect(rebuild.mock.calls[0]?.[0].items).toMatchObject([{ itemId: 'm1', role: 'user' }]);
  await rebuilt.end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
  const fresh = await next();
  expect(fresh.session).toBeUndefined();
  expect(JSON.stringify(fresh.input).match(/I am Dana|Who am I/g)).toEqual(['I am Dana', 'Who am I']);
});

test.each([
  ['a rebuilt session', true, []],
  ['a session that begins with the record', false, ['Order milk']],
])('another account goes on with a turn that broke off after a call: %s', async (_, rebuilds, lines) => {
  const rebuild: Engine['rebuild'] = async ({ generation }) => ({ ref: 's2', generation, items: 1 });
  const caps = { sessions: true, rebuild: rebuilds };
  const { services, ask, next } = await inSession({ caps, rebuild });
  const baseUrl = 'http://127.0.0.1:9/v2';
  await services.accounts.add({ provider: 'compatible', label: 'Other', baseUrl, demoEngine: true });
  await services.catalog.refresh({ force: true });
  const first = await ask('Order milk');
  first.onEvent?.({ type: 'tool_start', callId: 'c1', name: 'shop.order', args: {}, own: true });
  first.onEvent?.({ type: 'tool_end', callId: 'c1', ok: true, summary: 'Ordered.' });
  await first.end({ stop: 'limit', error: { code: 'rate_limited', message: 'Used up.' } });
  const { session, input } = await next();
  expect(session?.ref).toBe(rebuilds ? 's2' : undefined);
  expect(JSON.stringify(input).split(goOnNote)).toHaveLength(2);
  expect(JSON.stringify(input).match(/Order milk/g) ?? []).toEqual(lines);
});

test('what a stopped turn did not leave in its session comes with the next one that gets there, once', async () => {
  const { services, ask } = await inSession();
  await services.turns.cancelRun((await ask('Paint it')).runId, ownersStop);
  const second = await ask('Go on');
  expect(second.text).toMatch(/^I was stopped .*\] Paint it\n\nWhat is new:\n.*\] Go on$/s);
  await second.end({ stop: 'error', error: { code: 'bad_request', message: 'Not sent.' } });
  const third = await ask('Again');
  expect(third.text.match(/\] (Paint it|Go on|Again)\b/g)).toEqual(['] Paint it', '] Go on', '] Again']);
  third.onEvent?.({ type: 'text', delta: 'Well' });
  // All that a crash at this moment would leave of it.
  expect(services.kv.list('session-missed')).toEqual([]);
  await third.end('<idle/>');
  expect((await ask('And now?')).text).not.toContain('Paint it');
});

const work = (callId: string) =>
  [
    { type: 'tool_start', callId, name: 'shop.order', args: {}, own: true },
    { type: 'tool_end', callId, ok: true, summary: 'Ordered.' },
  ] as const;

test('neither a failed turn nor a crash costs the session', async () => {
  const { ask, next, pass, crash } = await inSession();
  let attempt = await ask('Order milk');
  await attempt.end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
  await pass(hourMs);
  attempt = await next();
  expect(attempt).toMatchObject({ session: { ref: 's1' }, text: expect.stringContaining('Order milk') });
  for (const callId of ['c1', 'c2', 'c3']) {
    for (const event of work(callId)) attempt.onEvent(event);
    await crash();
    attempt = await next();
    expect(attempt.session?.ref).toBe('s1');
    expect(attempt.text).toContain('Order milk');
  }
  await attempt.end('Done <idle/>');
  expect(await ask('And now?')).toMatchObject({ session: { ref: 's1' }, text: expect.not.stringContaining(goOnNote) });
});

test('what a crash cut off in mid-call is to be looked at, not taken for done', async () => {
  const { ask, next, crash } = await inSession({ caps: {} });
  const attempt = await ask('Save my work');
  for (const event of work('c0')) attempt.onEvent(event);
  attempt.onEvent({ type: 'tool_start', callId: 'c1', name: 'shell.run', args: { command: 'git commit' }, own: true });
  await crash();
  const { text } = await next();
  expect(text).toContain('shell.run: started, verify before repeating');
  expect(text).toMatch(/A call with a result has happened.*One without a result may have happened or not/);
});

test('after an overflow in mid-turn, what the person said last still stands last', async () => {
  const steer: Engine['steer'] = async (_run, _text, taken) => {
    taken?.();
    return true;
  };
  const { say, chat, next, mara } = await testTurns({
    engine: { caps: { dynamicTools: true }, steer, steerConfirms: true },
  });
  const room = chat([mara]);
  const long = 'x'.repeat(60_000);
  say(room, `Book the train ${long}`);
  const first = await next();
  for (const callId of ['c1', 'c2']) {
    first.onStep?.('');
    first.onEvent({ type: 'tool_start', callId, name: 'shop.list', args: {}, own: true });
    first.onEvent({ type: 'tool_end', callId, ok: true, output: 'y'.repeat(9000) });
    if (callId === 'c1') say(room, 'No, the plane');
    await settled();
  }
  const overflow = { held: 20_000, needed: 21_000 };
  await first.end({ stop: 'error', error: { code: 'bad_request', message: 'Too long.', details: { overflow } } });
  const { history = [], input } = await next();
  const read = JSON.stringify([history, input]);
  expect(read).toContain('Book the train');
  expect(read.lastIndexOf('No, the plane')).toBeGreaterThan(read.lastIndexOf('Book the train'));
});

test.each<[string, JsonObject]>([
  ['tools.call', { name: 'calendar.list', args: {} }],
  ['calendar.list', {}],
])('a tool used by %s is offered once the context is made anew, and not while the cache holds', async (name, args) => {
  const { services, mara, ask, opening } = await inSession({ caps: { dynamicTools: true } });
  const using = await ask('Am I free?');
  await using.callTool(name, args, 'c1');
  await using.end('Free. <idle/>');
  const next = await ask('And then?');
  expect([next.tools, next.system.stable]).toEqual([opening.tools, opening.system.stable]);
  expect(next.system.stable).toContain('calendar.list – ');
  await next.end('<idle/>');

  const [answer] = services.ledger.items(mara, 'main').filter(({ kind }) => kind === 'assistant');
  services.ledger.mark(mara, 'main', [{ itemId: answer!.itemId, state: 'hidden', by: 'fold', reason: '' }]);
  const renewed = await ask('Once more');
  expect(renewed.tools.map(({ name }) => name)).toContain('calendar.list');
  expect(renewed.system.stable).not.toContain('calendar.list – ');
});

test('a session learns what was said in a turn that was stopped on another engine', async () => {
  const { services, ask } = await inSession();
  const engine: { id: string } = services.engines.get('fake');
  engine.id = 'codex';
  await services.turns.cancelRun((await ask('Paint it')).runId, ownersStop);
  engine.id = 'fake';
  const { session, text } = await ask('Go on');
  expect([session?.ref, text.match(/\] (Paint it|Go on)\b/g)]).toEqual(['s1', ['] Paint it', '] Go on']]);
});

test('a dropped session is deleted a day later, once its successor has worked, in three tries at most', async () => {
  const deleteSession = vi.fn().mockRejectedValue(new Error('Locked.'));
  const { services, mara, ask } = await inSession({ deleteSession });
  await (await ask('Wait')).end({
    stop: 'error',
    error: { code: 'bad_request', message: 'No.', details: { setup: true } },
  });
  dropAgentSessions(services.db, mara);

  const sweeps = async () => {
    for (let n = 0; n < 5; n++) await services.sessionSweeper.sweep();
    return deleteSession.mock.calls.length;
  };
  expect(await sweeps()).toBe(0);
  await (await ask('Again')).end('<idle/>');
  expect(await sweeps()).toBe(0);
  services.clock.advance(dayMs);
  expect(await sweeps()).toBe(3);
  expect(services.kv.list(supersededSessions)).toEqual([]);
});

test('what an agent is to forget is deleted once it rests, with all earlier sessions, and then wiped', async () => {
  const calls: string[] = [];
  let isInUse = true;
  const deleteSession = async (_: unknown, ref: string) => String(calls.push(ref));
  const wipeDeleted = async () => {
    if (isInUse) {
      isInUse = false;
      throw new Error('The database is locked.');
    }
    calls.push('wiped');
  };
  const { services, mara, ask, stored } = await inSession({ deleteSession, wipeDeleted });
  await (await ask('Again')).end({ text: '<idle/>', session: { ref: 's2', generation: 1 } });
  const running = await ask('Wait');
  forgetSessionsWhenIdle(services, mara);
  await services.sessionSweeper.sweep();
  expect([stored()?.ref, calls]).toEqual(['s2', []]);
  await running.end('<idle/>');
  await services.sessionSweeper.sweep();
  await services.sessionSweeper.sweep();
  expect([stored(), calls]).toEqual([undefined, ['s1', 's2', 's1', 's2', 'wiped']]);
});

test.each([
  ['a resumed session', { ref: 's1', usd: 3 }, undefined, 2],
  ['a sum that started over', { ref: 's1', usd: 7 }, undefined, 5],
  ['a fork', undefined, 4, 1],
  ['a process that was killed before it saved its sum', { ref: 's1', usd: 7 }, 2, 3],
  ['a turn that reported no cost', { ref: 's1', usd: 1 }, 4, 4],
])('of a running sum of 5, after %s', (_, booked, costBeforeUsd, own) => {
  const result = {
    text: '',
    stop: 'done',
    usage: { inputTokens: 1, outputTokens: 1, costUsd: 5 },
    costBeforeUsd,
  } as const;
  expect(withOwnCost(result, booked, 's1').usage?.costUsd).toBe(own);
});

test.each([
  ['before the turn that a fold changed', ['t2']],
  ['never past a turn that told of a new prompt', [undefined]],
  ['and is rebuilt whole when that fails', ['t2', undefined]],
])('a session is taken back %s', async (when, reverts) => {
  const rebuild = vi.fn<NonNullable<Engine['rebuild']>>(async ({ revert, generation }) => {
    if (revert && when.includes('fails')) throw new Error('turn not found');
    return { ref: revert?.ref ?? 's2', generation, items: 1 };
  });
  const caps = { sessions: true, rebuild: true, revert: true };
  const { services, mara, ask } = await inSession({ caps, rebuild });
  for (const turn of ['t2', 't3']) {
    if (turn === 't3' && when.includes('prompt')) services.agents.update(mara, { name: 'Marta' });
    await (await ask('Again')).end({ text: `${turn} <idle/>`, session: { ref: 's1', generation: 1, turn } });
  }
  services.ledger.mark(mara, 'main', [{ itemId: 'a4', state: 'hidden', by: 'fold', reason: '' }]);

  const { session } = await ask('Who am I?');
  expect(rebuild.mock.calls.map(([{ revert }]) => revert?.beforeTurn)).toEqual(reverts);
  const ids = rebuild.mock.lastCall?.[0].items.map(({ itemId }) => itemId).join(' ');
  expect([session?.ref, ids]).toEqual(reverts.at(-1) ? ['s1', 'm3 m5 a6'] : ['s2', 'm1 a2 m3 m5 a6']);
  expect(session?.generation).toBe(2);
});
