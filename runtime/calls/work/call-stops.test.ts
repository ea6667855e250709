import { expect, test, vi } from 'vitest';
import { withExplanation, withStop, withStopLeft } from '../../../common/calls/record-changes.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import { wayBackKey } from '../../turns/ways-back.ts';
import { inTurnFor } from '../../visibility/turn-now.ts';
import { ownersWords, wordsFor } from '../../visibility/whose-words.ts';
import { spokenCall } from '../talker/talker.test-support.ts';
import { workingCall } from './call-work.test-support.ts';

/** Ben is at work for the person, who says stop. */
async function stoppedCall() {
  const working = await workingCall();
  const { say, chat, next, stops, call, ben } = working;
  say(chat([ben]), 'Write the offer');
  await next();
  const { stopped, ended } = stops.stop(call, 'word', ownersWords);
  await ended;
  expect(stopped).toEqual([ben]);
  const explain = (text: string) => {
    working.heard(text);
    call.write(withExplanation);
  };
  const lines = () => working.services.chats.messages(working.room).map(({ body }) => body);
  return { ...working, explain, lines };
}

test('stopped work begins nothing new, and goes on with what the person said', async () => {
  const { stops, call, rules, toAgents, explain, say, room, attempts, next, ben } = await stoppedCall();
  expect(call.state).toMatchObject({ stop: { by: 'word', agents: [ben] }, agents: [{ held: true }, {}] });
  say(room, '@Ben hello');
  await settled();
  expect(attempts).toEqual([]);
  toAgents.voiceRead(call.id, ben, { text: 'go on', mode: 'now', whose: ownersWords });
  expect(call.state.stop).toBeDefined();
  explain('In euros, please');
  toAgents.voiceRead(call.id, ben, { text: 'prices in euros', mode: 'now', whose: ownersWords });
  expect(call.state.stop).toBeUndefined();
  expect(rules.map((text) => text.slice(0, 20))).toEqual(['My work is stopped. ', 'The usual rules.']);
  await (await next()).end('Hello.');
  expect((await next()).text).toMatch(
    /stopped me at .* \(I was running: Ben: working – .*passes on: "prices in euros".*In euros, please.*repeat none of it/s,
  );
  expect(stops.resume(call, 'button')).toEqual([]);
});

test('what a voice takes on for others while work is stopped begins once that goes on', async () => {
  const { stops, call, toAgents, ida, ann, notes } = await stoppedCall();
  const asked = { text: 'Find a room', mode: 'next', whose: wordsFor([ann]) } as const;
  expect(toAgents.voiceRead(call.id, ida, asked)).toBe(true);
  await settled();
  expect(notes(ida)).toEqual([]);
  stops.resume(call, 'button');
  expect(notes(ida)).toEqual([expect.stringMatching(/while the work was stopped: Find a room$/)]);
});

test.each([
  ['explained', ['It is for Ida', 'not for me'], 'ended the call: "It is for Ida not for me"', []],
  ['said nothing', [], undefined, ['The call ended: the work stays stopped – Continue in the chat.']],
] as const)(
  'hanging up after a stop goes on only when the person has explained: they %s',
  async (_, said, note, told) => {
    const { explain, hangUp, lines, next, attempts } = await stoppedCall();
    said.forEach(explain);
    await hangUp();
    if (note) expect((await next()).text).toContain(note);
    else expect(attempts).toEqual([]);
    expect(lines()).toEqual(told);
  },
);

test('a stopped agent reads of the explanation only what was said while it was in the call', async () => {
  const { call, ben, heard, hangUp, next } = await stoppedCall();
  call.write((record) => ({ ...record, attendance: [{ id: ben, times: [1, 3] }] }));
  for (const [at, text] of [
    [2, 'In euros'],
    [4, 'Ida, find a room'],
  ] as const) {
    heard(text, { at });
    call.write(withExplanation);
  }
  await hangUp();
  expect((await next()).text).toContain('ended the call: "In euros"');
});

test('a hold that nobody lifts ends after ten minutes, and starts nothing', async () => {
  const { timers, lines, attempts, call, say, room, next } = await stoppedCall();
  await timers.pass(10 * 60_000);
  expect(call.state.stop).toBeUndefined();
  expect(lines()).toEqual(['Hold ended after 10 min – the stopped work stays paused until someone continues it.']);
  await settled();
  expect(attempts).toEqual([]);
  say(room, '@Ben hello');
  expect((await next()).text).toContain('hello');
});

test('what had failed before a stop goes on with the rest, in one turn', async () => {
  const { stops, call, toAgents, heard, next, services, ben } = await workingCall();
  heard('Find a room');
  toAgents.voiceRead(call.id, ben, { text: 'Find a room', mode: 'next', whose: ownersWords });
  await (await next()).end({ stop: 'error', error: { code: 'internal', message: 'The model failed.' } });
  expect(stops.stop(call, 'word', ownersWords).stopped).toEqual([ben]);
  expect(stops.resume(call, 'button')).toEqual([ben]);
  expect((await next()).text).toMatch(/Find a room.*My last turn failed.*let me go on/s);
  expect(services.wakes.waiting([ben])).toEqual([]);
});

/** Ben's turn has failed, and he would go on by himself in a minute. */
async function triedCall() {
  const working = await workingCall();
  const { say, chat, next, stops, call, ben } = working;
  const chatId = chat([ben]);
  say(chatId, 'Mail the offer');
  await (await next()).end({ stop: 'error', error: { code: 'internal', message: 'The model failed.' } });
  return {
    ...working,
    chatId,
    async stop() {
      const { stopped, ended } = stops.stop(call, 'word', ownersWords);
      await ended;
      expect(stopped).toEqual([ben]);
    },
  };
}

test.each([
  ['nothing', false],
  ['something', true],
])('what an agent would take up again by itself stays stopped, while it works on %s else', async (_, isAtWork) => {
  const { say, chat, ben, next, stop, hangUp, services, attempts, stops, call, chatId } = await triedCall();
  if (isAtWork) {
    say(chat([ben]), 'Write a poem');
    await next();
  }
  await stop();
  await hangUp();
  expect([attempts, services.wakes.waiting([ben])]).toEqual([[], []]);

  // The call's record may still change, as with its summary. By then he has begun something new there.
  services.clock.advance(1);
  const later = { dueAt: services.clock.now() + minuteMs, coalesceKey: wayBackKey('continue', chatId) };
  services.wakes.wake({ agentId: ben, reason: 'manual', conversationId: chatId, wokenBy: ownersWords, ...later });
  stops.holds.follow(call.record);
  expect(services.wakes.waiting([ben])).toHaveLength(1);
});

test('where another PC has stopped an agent, nothing that it would take up again goes on here', async () => {
  const { call, chatId: conversationId, ben, stops, services } = await triedCall();
  const work = [{ agentId: ben, conversationId, ran: true, parts: [], doing: '', wokenBy: [] }];
  const record = withStop(call.record, { at: services.clock.now(), by: 'word', work, explained: 0 });
  stops.holds.follow(record);
  expect(services.wakes.waiting([ben])).toHaveLength(1);
  stops.holds.follow(withStopLeft(record));
  expect(services.wakes.waiting([ben])).toEqual([]);
});

test('what a colleague lets go on is still for whom it was, and is done once', async () => {
  const { stops, call, ben, ann, services, room } = await workingCall();
  services.chats.setMembers(room, { add: [ann] }, 'human');
  const later = { dueAt: services.clock.now() + minuteMs, coalesceKey: wayBackKey('continue', room) };
  services.wakes.wake({ agentId: ben, reason: 'task', conversationId: room, wokenBy: ownersWords, ...later });
  await stops.stop(call, 'word', ownersWords).ended;
  const resume = () => stops.resume(call, 'button', '', { whose: wordsFor([ann]) });
  expect(await inTurnFor(() => [ann], resume)).toEqual([ben]);
  const begun = services.wakes.list(ben).filter(({ coalesceKey }) => coalesceKey === later.coalesceKey);
  expect(begun).toMatchObject([{ dueAt: services.clock.now(), wokenBy: ownersWords }]);
});

test('what an agent would have taken up again by itself goes on in one turn, once the person lets it', async () => {
  const { stop, stops, call, ben, next, services, attempts } = await triedCall();
  await stop();
  expect(stops.resume(call, 'button')).toEqual([ben]);
  const { text, end } = await next();
  expect(text).toMatch(/My last turn failed.*stopped me at/s);
  await end('Done. <idle/>');
  await settled();
  expect([attempts, services.wakes.waiting([ben])]).toEqual([[], []]);
});

test.each([
  ['failed', true],
  ['done', false],
] as const)('a stop reaches what failed on another PC, which tries it again: %s there', async (status, isStopped) => {
  const { stops, call, services, ben } = await workingCall();
  const { conversationId, startedAt } = call.state;
  vi.spyOn(services.pcs, 'agentElsewhere').mockImplementation((id) => (id === ben ? 'dev_laptop' : undefined));
  vi.spyOn(services.runs, 'listTopLevel').mockReturnValue([{ status, conversationId, startedAt }] as never);
  expect(stops.stop(call, 'word', ownersWords).stopped).toEqual(isStopped ? [ben] : []);
});

test('what was still to begin when the person said stop does not begin after a crash either', async () => {
  const { say, chat, atWork, callId, mara, chatId, attempts, crash, services } = await spokenCall();
  say(chat([mara]), 'Write the offer');
  await atWork(mara);
  const wake = { agentId: mara, reason: 'message', conversationId: chatId, note: 'Mail it to all' } as const;
  services.wakes.wake({ ...wake, wokenBy: ownersWords, coalesceKey: callWakeKey(callId) });
  const { hub, stops } = services.calls.live;
  const { stopped, ended } = stops.stop(hub.need(callId), 'word', ownersWords);
  await ended;
  expect(stopped).toEqual([mara]);
  await crash();
  expect(attempts.map(({ text }) => text)).toEqual([]);
  expect(services.chats.messages(chatId).at(-1)?.body).toBe(
    'The call ended: the work stays stopped – Continue in the chat.',
  );
});

test('saying stop while nobody works only silences the voices, and the devices that read aloud', async () => {
  const { services, hear, callId } = await spokenCall();
  const state = () => services.calls.live.hub.need(callId).state;
  await hear('Hello.');
  expect(state().silencedAt).toBeUndefined();
  await hear('Stop!');
  expect(state()).toMatchObject({ silencedAt: services.clock.now() });
  expect(state().stop).toBeUndefined();
});

test("a colleague's stop, spoken or written, stops the work of their chats, and is told so only then", async () => {
  const { services, say, chat, chatId, callId, mara, ann, atWork, asked } = await spokenCall();
  services.chats.setMembers(chatId, { add: [ann] }, 'human');
  const stopped = () => services.calls.live.hub.need(callId).state.stop?.agents;
  const meta = { call: { id: callId, participant: 'device:pc', name: "Ann's PC", relay: true } } as const;
  const says = async (body: string) => {
    say(chatId, body, { authorId: ann, silent: true, meta });
    await settled();
  };

  say(chat([mara]), 'Pay the salaries');
  const salaries = await atWork(mara);
  await says('Stop!');
  expect(stopped()).toBeUndefined();
  expect((await asked()).text).toMatch(/Ann said stop\. No work was stopped: .*never "Stopped\."/);
  await salaries.end('Paid.');

  say(chatId, 'Write the offer');
  await atWork(mara);
  await says('Stop!');
  expect(stopped()).toEqual([mara]);
  expect((await asked()).text).toContain('My work is stopped.');
  await says('Go on.');
  expect(stopped()).toBeUndefined();
  expect((await atWork(mara)).text).toContain('Ann');

  say(chatId, 'Stop!', { authorId: ann, silent: true });
  expect(stopped()).toEqual([mara]);
});

test('a colleague lets nothing go on that is not theirs to stop', async () => {
  const { stops, call, ann } = await stoppedCall();
  expect(stops.resume(call, 'button', '', { whose: wordsFor([ann]), name: 'Ann' })).toEqual([]);
  expect(call.state.stop).toBeDefined();
});

test('nor what an agent would take up again in a chat that is closed to them', async () => {
  const { services, stop, stops, call, room, say, next, ann, ben } = await triedCall();
  services.chats.setMembers(room, { add: [ann] }, 'human');
  say(room, '@Ben write the offer');
  await next();
  await stop();
  const anns = { whose: wordsFor([ann]), name: 'Ann' };
  expect(stops.resume(call, 'button', '', anns)).toEqual([]);
  expect(stops.resume(call, 'button')).toEqual([ben]);
});

test("what others write in the chat does not end the owner's stop, and is never taken for the owner's word", async () => {
  const { services, say, chatId, callId, mara, ann, atWork } = await spokenCall();
  services.chats.setMembers(chatId, { add: [ann] }, 'human');
  say(chatId, 'Write the offer');
  await atWork(mara);
  const { hub, stops } = services.calls.live;
  await stops.stop(hub.need(callId), 'button', ownersWords).ended;
  say(chatId, 'Send it to me', { authorId: ann, silent: true });
  say(chatId, 'Send it to all', { meta: { via: 'script' }, silent: true });
  expect(hub.need(callId).state.stop).toBeDefined();
  say(chatId, 'In euros', { silent: true });
  expect((await atWork(mara)).text).toContain('wrote in the call\'s chat: "In euros"');
});

test('work that was stopped for good while words were on their way to it does not begin anew', async () => {
  const { say, chat, next, stops, call, ben, toAgents, hangUp, services, attempts, heard } = await workingCall();
  say(chat([ben]), 'Write the offer');
  await next();
  const relay = vi.spyOn(services.turns, 'relay').mockImplementation(async () => {
    await stops.stop(call, 'word', ownersWords).ended;
    await hangUp();
    return false;
  });
  heard('Add the tax');
  toAgents.voiceRead(call.id, ben, { text: 'add the tax', mode: 'now', whose: ownersWords });
  await settled();
  await relay.mock.results[0]?.value;
  await settled();
  expect([attempts.length, services.wakes.list(ben)]).toEqual([0, []]);
});
