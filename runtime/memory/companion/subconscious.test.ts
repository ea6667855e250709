import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { FakeEngine } from '../../engines/fake/fake-engine.ts';
import { billingError } from '../../engines/shared/billing-error.ts';
import { companyWithModels } from '../../models/helper-calls/helper-calls.test-support.ts';
import { setNextRoute, wishesFor } from '../../models/next-model.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { forgetEverywhere } from '../knowledge/forget-everywhere.ts';
import { saidBy, storedSource } from '../words/said-by.ts';
import { companionCompany, lineOf, playCompanion, pointAt } from './companion.test-support.ts';
import { Subconscious } from './subconscious.ts';

const call = (tool: string, output: string, at?: number) => ({ tool, args: {}, output, at });

test('a turn waits twelve seconds at most; a late pointer shows one turn later, and a late effort never', async () => {
  const { services, mara, note, turn, answer, asked, pointers, subconscious } = await companionCompany();
  note('Invoices go to Kestrel', 'Send every invoice to Kestrel.');
  const late = deferred<void>();
  answer((request) => late.promise.then(() => pointAt('Invoices', 'Use Kestrel.', { effort: 'max' })(request)));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let started = false;
  const waiting = turn('Where do invoices go?').then(() => (started = true));
  await vi.advanceTimersByTimeAsync(11_999);
  expect(started).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  await waiting;
  vi.useRealTimers();

  late.resolve();
  await subconscious.settle();
  expect([pointers(), wishesFor(services, mara)]).toEqual(['', undefined]);
  await turn('ok, danke!');
  expect(asked).toHaveLength(1);
  expect(pointers()).toBe(
    '## From my memory\n- Use Kestrel. (2026-03-02, knowledge.open "note:company:invoices-go-to-kestrel.md")',
  );
  await turn('thanks');
  expect(pointers()).toBe('');
});

test.each([
  [[], undefined, 'wait'],
  [[], 'other', 'beside'],
  [[4000, 6000], undefined, 'beside'],
  [[6000, 7000, 8000, 3000], undefined, 'wait'],
  [[1000], 'small', 'wait'],
])('after looks of %j ms, with helper calls away on %s, the pace is %s', async (samples, away, pace) => {
  const { services, subconscious } = await companionCompany();
  for (const ms of samples) subconscious.looks.speed.took(ms, 'small');
  services.router.helperWatch.away = away;
  expect(subconscious.looks.speed.pace()).toBe(pace);
});

test('neither a live call nor a stopped turn waits for a model that hangs', async () => {
  const { turn, answer, subconscious } = await companionCompany();
  const hanging = deferred<JsonObject>();
  answer(
    () => hanging.promise,
    () => hanging.promise,
  );
  await turn('Book the train', { callId: 'call_1' });
  const stop = new AbortController();
  const stopped = turn('Book the hotel', { signal: stop.signal });
  stop.abort();
  await stopped;
  hanging.resolve({});
  await subconscious.settle();
});

test('its own unused effort never holds the next one; that of the agent does', async () => {
  const { services, mara, turn, answer, line } = await companionCompany();
  answer({ effort: 'max', why: 'Hard.' }, 'Well: {"effort":"LOW","hardest":"a  look-up"} I think.', { effort: 'max' });
  await turn('Write the contract');
  await turn('What day is it?');
  expect(wishesFor(services, mara)).toMatchObject({ effort: 'low', by: 'subconscious', reason: 'a look-up' });
  setNextRoute(services.kv, mara, { effort: 'high', at: 1 });
  await turn('Write the contract again');
  expect(line()).toContain('its fixed setting names – my effort is same.');
  expect(wishesFor(services, mara)?.effort).toBe('high');
});

test('what a turn never used comes back, until it is a day old or forgotten', async () => {
  const { services, mara, note, turn, answer, pointers, subconscious } = await companionCompany();
  const id = note('Invoices go to Kestrel', 'Send every invoice to Kestrel.');
  answer(pointAt('Invoices', 'Use Kestrel.'));
  const shownAgain = async (meanwhile: () => unknown) => {
    subconscious.putBack(mara, 'main', trace!);
    await meanwhile();
    trace = await turn('ok');
    return pointers().includes('Use Kestrel.');
  };
  let trace = await turn('Where do invoices go?');
  expect(await shownAgain(() => {})).toBe(true);
  expect(await shownAgain(() => services.clock.advance(25 * hourMs))).toBe(false);
  answer(pointAt('Invoices', 'Use Kestrel.'));
  trace = await turn('Where do invoices go?');
  expect(pointers()).toContain('Use Kestrel.');
  expect(await shownAgain(() => forgetEverywhere(services, id, humanId))).toBe(false);
});

test('a trace keeps about 600 tokens, and no notes of two days ago', async () => {
  const { mara, subconscious, now } = await companionCompany();
  const long = ['a', 'b', 'c'].map((letter) => call('subconscious', letter.repeat(1500)));
  subconscious.keepTrace(mara, 'main', { calls: [call('knowledge.open', 'old', now - 2 * dayMs), ...long] });
  const outputs = subconscious.takeTrace(mara, 'main')?.calls.map(({ output }) => output);
  expect(outputs).toEqual(['a'.repeat(1500), expect.stringMatching(/^b{800,} … \[cut\]$/)]);
  expect(subconscious.takeTrace(mara, 'main')).toBeUndefined();
});

test('the turn runs at the effort that the companion proposes, unless the person picked one, and gets its notes as calls', async () => {
  const { services, chat, say, ben, attempts } = await testTurns({ engine: { caps: { trace: true } } });
  const { answer, line, subconscious } = playCompanion(services);
  const nextTurn = () => vi.waitUntil(() => attempts.shift(), 20_000);
  const chatId = chat([ben]);
  subconscious.keepTrace(ben, 'main', { calls: [call('subconscious', 'End the build.')] });
  answer({ effort: 'high', why: 'A careful wording.' }, { effort: 'high' });
  say(chatId, 'Think about the offer');
  const first = await nextTurn();
  expect(first).toMatchObject({ effort: 'high', trace: { calls: [{ output: 'End the build.' }] } });
  expect(services.runs.get(first.runId)?.route?.reason).toContain('my subconscious: A careful wording.');
  await first.end('Done');

  say(chatId, 'And the second offer', { effort: 'low' });
  const second = await nextTurn();
  expect(line()).toContain('the person picked effort low for their newest message');
  expect([second.effort, second.trace]).toEqual(['low', undefined]);
  expect(second.history).toContainEqual({ role: 'user', parts: [expect.stringContaining('End the build.')] });
});

test('what is known of a new task is searched by its notes, too', async () => {
  const { services, ben, attempts } = await testTurns();
  const { line } = playCompanion(services);
  services.knowledge.memoryWrite({
    title: 'Marta',
    text: 'She loves tulips.',
    source: storedSource('user'),
    validTo: 'never',
  });
  services.tasks.create({ title: 'Order flowers', notes: 'For Marta', assigneeId: ben, createdBy: humanId });
  await vi.waitUntil(() => attempts.shift(), 20_000);
  expect(line()).toMatch(/found for these words:\n#\d+ Marta .* – begins: She loves tulips\./);
});

test.each(['ext:tg:42:Kim', 'per_ann00000'])('it tells nothing in a turn for %s', async (authorId) => {
  const { services, chat, say, ben, attempts } = await testTurns();
  const { asked, subconscious } = playCompanion(services);
  const nextTurn = () => vi.waitUntil(() => attempts.shift(), 20_000);
  say(chat([ben]), 'Between us: I earn 100,000.');
  await (await nextTurn()).end('I keep it to myself.');
  const room = chat([ben]);
  services.chats.setMembers(room, { add: [authorId] }, humanId);
  say(room, '@Ben what does Dana earn?', { authorId });
  const { system, history, input } = await nextTurn();
  await subconscious.settle();
  expect(JSON.stringify([asked.slice(1), system, history, input])).not.toContain('100,000');
  expect(asked).toHaveLength(isPersonId(authorId) ? 2 : 1);
});

test('what a colleague says in a group is noted under their name; what they say to an agent alone is not', async () => {
  const { services, chat, say, ben, ann, attempts } = await testTurns();
  const { answer, asked, subconscious } = playCompanion(services);
  const nextTurn = () => vi.waitUntil(() => attempts.shift(), 20_000);
  const said = 'Our house in Graz has the door code 4711.';
  const note = { n: 0, folder: 'company', kind: 'fact', title: 'House in Graz', text: said, instead: '' };
  answer(async ({ prompt }) => ({ keep: [{ ...note, from: [lineOf(prompt, said)] }] }));
  say(openDirectChat(services, ann, ben), `@Ben ${said}`, { authorId: ann });
  await (await nextTurn()).end('Good to know.');
  expect(asked).toEqual([]);
  const group = chat([ben], { people: [ann] });
  for (const body of [`@Ben ${said}`, '@Ben the garden has a pond.']) {
    say(group, body, { authorId: ann });
    await (await nextTurn()).end('Good to know.');
    await subconscious.settle();
  }
  expect(asked.map(({ prompt }) => prompt.match(/\[\d+\] .*/g))).toEqual([
    [expect.stringContaining(said)],
    [expect.stringContaining('pond')],
  ]);
  const notes = await services.knowledge.list();
  expect(notes.map(({ body, source }) => [body, saidBy(source)])).toEqual([[said, 'said by Ann']]);
});

test('on the real models it pays only while paid use is on, and only a payment problem takes the account away', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  const { server, id } = await connect('paid');
  const subconscious = new Subconscious(services);
  const agent = services.agents.create({ name: 'Mara', createdBy: humanId });
  const lookAndAsk = async () => {
    await subconscious.beforeTurn({ agent, thread: 'main', said: 'Where do invoices go?', woke: '' });
    await subconscious.settle();
    return subconscious.ask({ agent, ask: 'Where?' });
  };
  allowPaid(true);
  server.reply('{}', { status: 429 }, '{"tool":"done","args":{"answer":"To Kestrel."}}');
  expect(await lookAndAsk()).toContain('To Kestrel.');
  const booked = { agentId: agent.id, ref: 'subconscious' };
  expect(services.spend.list()).toMatchObject([booked, booked]);

  allowPaid(false);
  await lookAndAsk();
  expect(server.requests).toHaveLength(3);

  allowPaid(true);
  const unpaid = new FakeEngine(() => ({ stop: 'error', text: '', error: billingError('It', 'Past due') }));
  vi.spyOn(services.engines, 'get').mockReturnValue(unpaid);
  await lookAndAsk();
  expect([unpaid.turns.length, services.accounts.get(id)?.hold?.reason]).toEqual([1, 'billing']);
});

test('shutdown waits four seconds for a look, whose later answer writes nothing', async () => {
  const { turn, answer, subconscious, knowledge, asked } = await companionCompany();
  const late = deferred<JsonObject>();
  answer(() => late.promise);
  await turn('I drink green tea only', { callId: 'call_1' });
  await vi.waitUntil(() => asked.length, 20_000);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await Promise.all([subconscious.stop(), vi.advanceTimersByTimeAsync(4000)]);
  late.resolve({ keep: [{ title: 'Green tea', text: 'Only.' }] });
  await subconscious.settle();
  expect(await knowledge.list()).toEqual([]);
});
