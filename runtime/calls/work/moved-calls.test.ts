import { expect, test, vi } from 'vitest';
import { callCostUsd } from '../../../common/calls/call-cost.ts';
import { asObject } from '../../../common/json.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import type { PeerHandler } from '../../devices/link/peer-method-roles.ts';
import { callOfWake } from '../../org/delivery/wake-keys.ts';
import { SyncLinks } from '../../sync/links/sync-links.ts';
import { Calls } from '../calls.ts';
import { CallPeers } from '../log/call-peers.ts';
import { killCalls, writeElsewhere } from '../log/calls.test-support.ts';
import { movingCall } from './moving-call.test-support.ts';

/** As the models of a call: Mara has something to do, and says nothing else. */
function verdictOf(asks: string[]) {
  return (text: string) => {
    if (!text.includes('The call has ended')) return 'All right.';
    asks.push(text);
    return 'Mara: yes – books the room.\nSummary: A room for Friday.';
  };
}

test('what was asked for before a call moved is done after it, and its summary tells of all of it', async () => {
  const asks: string[] = [];
  const { atHome, onLaptop, say, moveTo, callId, home, laptop, mara, record } = await movingCall(verdictOf(asks));
  await say(atHome, 'Book the room for Friday once we are done.');
  await moveTo(onLaptop);
  await onLaptop('calls.end', { callId });
  expect(asks).toEqual([expect.stringContaining('Book the room for Friday once we are done.')]);
  const notes = [home, laptop].flatMap(({ wakes }) => wakes.list(mara).map(({ note }) => note));
  expect(notes).toEqual([expect.stringMatching(/it holds something I act on: books the room\.\n.*Friday/s)]);
  expect(record(home).summary).toMatchObject({ text: 'A room for Friday.', in: ['Mara'] });
});

test('what was asked for in a call is done after its PC was killed', async () => {
  const asks: string[] = [];
  const { atHome, say, home, mara, record } = await movingCall(verdictOf(asks));
  await say(atHome, 'Book the room for Friday once we are done.');
  killCalls(home);
  const timers = new ManualTimers(home.clock);
  expect(new Calls(home, timers).reconcile()).toBe(1);
  // The laptop is out of reach.
  await timers.pass(minuteMs);
  await vi.waitFor(() => expect(record(home).summary).toMatchObject({ text: 'A room for Friday.' }));
  // Its model had answered, and no device has read that out.
  expect(asks).toEqual([expect.stringMatching(/"Book the room .*\n.*nobody heard it.*: "All right\."/)]);
  expect(home.wakes.list(mara).map(({ note }) => note)).toEqual([expect.stringContaining('books the room')]);
});

test('a PC that was killed leaves what was asked for to the one that went on with the call', async () => {
  const asks: string[] = [];
  const { atHome, onLaptop, say, moveTo, callId, home, laptop, mara } = await movingCall(verdictOf(asks));
  await say(atHome, 'Book the room for Friday once we are done.');
  killCalls(home);
  const timers = new ManualTimers(home.clock);
  const join = vi.spyOn(home.sync.links, 'join');
  new Calls(home, timers).reconcile();
  // The laptop has taken in what this PC knew, and has yet to tell what it knows.
  const peer = home.sync.records.peer(laptop.pcs.self()?.id ?? '');
  for (const [part] of join.mock.calls) if (peer) await part.steady?.(peer, { isFresh: false });
  await moveTo(onLaptop);
  await timers.pass(minuteMs);
  await onLaptop('calls.end', { callId });
  await vi.waitFor(() => expect(asks).toHaveLength(1));
  expect([home, laptop].flatMap(({ wakes }) => wakes.list(mara))).toHaveLength(1);
});

test('a PC that went to sleep leaves what was asked for to the one that went on with the call', async () => {
  const join = vi.spyOn(SyncLinks.prototype, 'join');
  const asks: string[] = [];
  const { atHome, onLaptop, say, moveTo, callId, home, laptop, mara } = await movingCall(verdictOf(asks));
  await say(atHome, 'Book the room for Friday once we are done.');
  home.host.emitPower('suspend');
  await settled();
  expect(asks).toEqual([]);
  await moveTo(onLaptop);
  for (const [part] of join.mock.calls) part.told?.(laptop.pcs.self()?.id ?? '');
  await onLaptop('calls.end', { callId });
  await vi.waitFor(() => expect(asks).toHaveLength(1));
  expect([home, laptop].flatMap(({ wakes }) => wakes.list(mara))).toHaveLength(1);
});

test('of two PCs that lost each other, each sees to what it heard, and Mara knows what both give her', async () => {
  const { atHome, say, callId, chatId, home, laptop, mara } = await movingCall(verdictOf([]));
  const { id: room } = await say(atHome, 'Book the room.');
  const { signal } = new AbortController();
  laptop.clock.advance(secondMs);
  await callMethod(laptop, 'calls.start', { conversationId: chatId, callId, takeover: true }, undefined, { signal });
  const speech = { source: 'endpoint', live: true };
  const lunch = await callMethod(home, 'messages.send', { conversationId: chatId, body: 'Order lunch.', speech });
  await callMethod(laptop, 'calls.end', { callId });
  for (let round = 0; round < 3; round++) await atHome('calls.live', {});
  const given = (pc: typeof home) => pc.wakes.list(mara).map(({ coalesceKey }) => callOfWake(coalesceKey)?.lines);
  expect([home, laptop].map(given)).toEqual([[[room, asObject(lunch).id]], [[room]]]);
});

test('what a voice has not answered when the call moves is answered where it goes on, and nowhere else', async () => {
  const asked: string[] = [];
  const answer = (text: string) => {
    if (!text.includes('When do we meet?')) return 'All right.';
    asked.push(text);
    return asked.length === 1 ? new Promise<string>(() => {}) : 'At nine.';
  };
  const { atHome, onLaptop, say, moveTo, home, laptop, chatId } = await movingCall(answer);
  await say(atHome, 'When do we meet?');
  await moveTo(onLaptop);
  await atHome('calls.live', {});
  for (const { chats } of [home, laptop])
    expect(chats.messages(chatId).filter(({ body }) => body === 'At nine.')).toHaveLength(1);
  expect(asked).toHaveLength(2);
});

test('a line that was on its way to the PC which held the call is answered once, by the one that took it over', async () => {
  const asked: string[] = [];
  const { atHome, onLaptop, callId, chatId, home, laptop } = await movingCall((text) => {
    if (text.includes('When do we meet?')) asked.push(text);
    return 'At nine.';
  });
  await onLaptop('calls.start', { conversationId: chatId, callId, join: true });
  const speech = { source: 'endpoint', live: true, call: callId };
  await callMethod(laptop, 'messages.send', { conversationId: chatId, body: 'When do we meet?', speech });
  await onLaptop('calls.start', { conversationId: chatId, callId, takeover: true });
  for (let round = 0; round < 3; round++) await atHome('calls.live', {});
  for (const { chats } of [home, laptop])
    expect(chats.messages(chatId).filter(({ body }) => body === 'At nine.')).toHaveLength(1);
});

test('the transcript of a call has what was said before it moved, also when the record had not come by then', async () => {
  const { atHome, onLaptop, say, moveTo, callId, chatId, home, laptop, record } = await movingCall(() => 'Sure.');
  await say(atHome, 'Book the room.');
  writeElsewhere(laptop, laptop.calls.log.row(chatId, callId), (before) => ({ ...before, lines: [] }));
  await moveTo(onLaptop);
  for (const pc of [home, laptop]) expect(record(pc).lines.map(({ text }) => text)).toContain('Book the room.');
});

test('of two PCs that took a call over without a link, the later one goes on with it', async () => {
  const { atHome, callId, chatId, home, laptop } = await movingCall(() => 'Sure.');
  laptop.clock.advance(secondMs);
  await callMethod(laptop, 'calls.start', { conversationId: chatId, callId, takeover: true });
  home.clock.advance(minuteMs);
  home.calls.log.addToSummary(callId, { text: 'Written later, on the PC that lost it.' });
  await atHome('calls.live', {});
  expect([home, laptop].map(({ calls }) => calls.log.holds(callId))).toEqual([false, true]);
});

test('a call that is handed to a device which has just left ends like any other', async () => {
  const { atHome, onLaptop, callId, chatId, home, laptop, mara } = await movingCall(() => 'Sure.');
  await onLaptop('calls.start', { conversationId: chatId, callId, join: true });
  vi.spyOn(home.turns, 'activity').mockReturnValue([
    { agentId: mara, runId: 'run_1', conversationId: chatId },
  ] as never);
  await atHome('calls.stop', { callId });
  for (const pc of [home, laptop]) await callMethod(pc, 'calls.end', { callId });
  await atHome('calls.live', {});
  expect(home.chats.messages(chatId).map(({ body }) => body)).toContainEqual(
    'The call ended: the work stays stopped – Continue in the chat.',
  );
});

test('work that was stopped goes on where the person is, with what they said since', async () => {
  const { atHome, onLaptop, say, moveTo, callId, home, laptop, mara, record, chatId } = await movingCall(() => 'Sure.');
  vi.spyOn(home.turns, 'activity').mockReturnValue([
    { agentId: mara, runId: 'run_1', conversationId: chatId },
  ] as never);
  const hold = vi.spyOn(home.dispatcher, 'hold');
  const release = vi.spyOn(home.dispatcher, 'release');
  await atHome('calls.stop', { callId });
  await say(atHome, 'In euros, please.');
  await moveTo(onLaptop);
  const stopped = { stop: { agents: [mara], by: 'button' }, agents: [{ held: true }] };
  expect(laptop.calls.live.hub.need(callId).state).toMatchObject(stopped);
  expect([hold.mock.calls.length > 0, release.mock.calls]).toEqual([true, []]);

  await onLaptop('calls.resume', { callId });
  const notes = [home, laptop].flatMap(({ wakes }) => wakes.list(mara).map(({ note }) => note));
  expect(notes).toEqual([expect.stringMatching(/let me go on \(the Continue button\)\..*In euros, please\./s)]);
  expect([record(home).stop, release.mock.calls]).toEqual([undefined, [[mara, `call-stop:${callId}`]]]);
});

/** The PC that held the call is killed as Mara's work is stopped there, and the laptop goes on without a word of that. */
async function stopUnheard() {
  const moving = await movingCall(() => 'Sure.');
  const { home, laptop, mara, chatId, callId } = moving;
  vi.spyOn(home.turns, 'activity').mockReturnValue([
    { agentId: mara, runId: 'run_1', conversationId: chatId },
  ] as never);
  await callMethod(home, 'calls.stop', { callId });
  killCalls(home);
  laptop.clock.advance(secondMs);
  await callMethod(laptop, 'calls.start', { conversationId: chatId, callId, takeover: true }, undefined, {
    signal: new AbortController().signal,
  });
  new Calls(home, new ManualTimers(home.clock)).reconcile();
  const told = () => [home, laptop].map(({ chats }) => chats.messages(chatId).map(({ body }) => body));
  return { ...moving, told };
}

test('work that was stopped on a PC as it was killed can be continued in the call that went on', async () => {
  const { onLaptop, callId, home, laptop, mara, record } = await stopUnheard();
  expect(laptop.calls.live.hub.need(callId).state.stop).toBeUndefined();
  await onLaptop('calls.live', {});
  expect(laptop.calls.live.hub.need(callId).state.stop).toMatchObject({ agents: [mara], by: 'button' });
  await onLaptop('calls.resume', { callId });
  expect([home, laptop].flatMap(({ wakes }) => wakes.list(mara))).toHaveLength(1);
  for (const pc of [home, laptop]) expect(record(pc).stop).toBeUndefined();
});

test('the person is told once that work stays stopped when the call was over before the PC that stopped it was back', async () => {
  const { onLaptop, callId, laptop, home, told, record } = await stopUnheard();
  await callMethod(laptop, 'calls.end', { callId });
  for (let round = 0; round < 3; round++) await onLaptop('calls.live', {});
  const line = 'The call ended: the work stays stopped – Continue in the chat.';
  for (const lines of told()) expect(lines.filter((body) => body === line)).toHaveLength(1);
  for (const pc of [home, laptop]) expect(record(pc).stop).toMatchObject({ left: true });
});

test('the cost of a call is all that was booked for its voices, on either PC and after the move', async () => {
  const { onLaptop, moveTo, callId, home, laptop, record } = await movingCall(() => 'Sure.');
  const book = (pc: typeof home, costUsd: number) => pc.calls.log.addToShare(callId, { costUsd });
  book(home, 0.02);
  book(home, 0.01);
  await moveTo(onLaptop);
  // The last seconds of the voice there are booked while the other PC writes.
  book(home, 0.005);
  book(laptop, 0.5);
  await onLaptop('calls.end', { callId });
  for (const pc of [home, laptop]) expect(callCostUsd(record(pc))).toBeCloseTo(0.535);
});

test('an answer counts as heard when the PC reads it that the person speaks to, beside the one that holds the call', async () => {
  const { atHome, onLaptop, say, callId, chatId, home, laptop } = await movingCall(() => 'At nine.');
  const register = vi.spyOn(home.devices, 'register');
  new CallPeers(home, home.calls.log);
  const answer = register.mock.calls[0]?.[1] as PeerHandler;
  const { signal } = new AbortController();
  const tell = async (_: string, __: string, params: unknown) => answer(params, String(laptop.pcs.self()?.id), signal);
  vi.spyOn(laptop.devices, 'call').mockImplementation(tell as typeof laptop.devices.call);

  await onLaptop('calls.start', { conversationId: chatId, callId, join: true });
  await say(onLaptop, 'When do we meet?');
  await atHome('calls.live', {});
  const said = () => home.chats.messages(chatId).findLast(({ body }) => body === 'At nine.');
  for (const on of [true, false]) await onLaptop('calls.reading', { callId, messageId: said()?.id, on });
  expect(said()?.meta.call).toMatchObject({ spoken: true });
});
