import { expect, test, vi } from 'vitest';
import { callPerson } from '../../../common/calls/call-ids.ts';
import { humanId } from '../../../common/ids.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { twoOpenPcs } from '../../sync/kinds/tables/two-open-pcs.test-support.ts';
import { ensureCallsChat, isCallsChat } from './call-chat.ts';
import { CallService } from './call-service.ts';
import { callingCompany, callsOn, connection, inCall } from './calls.test-support.ts';

const { signal } = connection();

test('a call passes from device to device, and ends with the last one', async () => {
  const { calls, chatId, seat, told, services } = await callingCompany();
  const id = calls.start(chatId, seat('pc'), signal);
  const now = () => inCall(calls.row(chatId, id).record);
  expect([calls.start(chatId, seat('pc'), signal), calls.start(chatId, seat('phone'), signal), now()]).toEqual([
    id,
    id,
    'pc phone',
  ]);

  calls.end(id, 'pc');
  expect([now(), calls.holder(id)]).toEqual(['phone', calls.who('phone')]);
  // A line that was still on its way.
  expect([calls.start(chatId, seat('pc'), signal, id), now()]).toEqual([id, 'phone']);
  expect(() => calls.end(id, 'tablet')).toThrow('This call belongs to another device.');

  calls.attach(chatId, id, seat('pc'), { signal, move: true });
  expect(now()).toBe('pc');
  calls.attach(chatId, id, seat('guest', callPerson('user:9')), { signal, move: true });
  expect(now()).toBe('pc guest');

  calls.end(id, 'guest');
  calls.end(id, 'pc');
  expect([now(), told, calls.rows.leftOpen()]).toEqual(['ended', ['began', 'ended'], []]);
  expect(() => calls.attach(chatId, id, seat('pc'), { signal })).toThrow('The call already ended.');
  const notes = services.chats.messages(chatId).map(({ body }) => body);
  expect(notes).toEqual([
    'Call from the pc',
    'the phone joined the call',
    'the guest joined the call',
    'the guest left the call',
  ]);
});

test('a seat is held while the link of its page is down, and no longer', async () => {
  const { calls, chatId, seat, timers } = await callingCompany();
  const [first, second] = [connection(), connection()];
  const id = calls.start(chatId, seat('phone'), first.signal);
  const now = () => inCall(calls.row(chatId, id).record);

  first.close();
  await timers.pass(9 * secondMs);
  calls.start(chatId, seat('phone'), second.signal, id);
  await timers.pass(60 * secondMs);
  expect(now()).toBe('phone');

  second.close();
  await timers.pass(10 * secondMs);
  expect([now(), timers.pending.size]).toEqual(['ended', 0]);
  expect(calls.start(chatId, seat('phone'), signal, id)).not.toBe(id);
});

test('a call does not outlive the sleep of its PC, nor a runtime that was killed', async () => {
  const { calls, chatId, seat, services, say } = await callingCompany();
  const slept = calls.start(chatId, seat('pc'), signal);
  services.host.emitPower('suspend');
  expect(calls.row(chatId, slept).state).toBe('ended');

  const id = calls.start(chatId, seat('pc'), signal);
  services.clock.advance(secondMs);
  const last = say(chatId, 'Is it packed?', { meta: { call: { id } } });
  services.clock.advance(60 * secondMs);
  calls.stop();

  const next = new CallService(services);
  expect([next.endLeftOpen(), next.endLeftOpen()]).toEqual([1, 0]);
  expect(next.row(chatId, id).record.endedAt).toBe(last.createdAt);
  next.stop();
});

test('no call goes on while ids of records change', async () => {
  const { services, chatId, seat } = await callingCompany();
  const { log } = services.calls;
  const id = log.start(chatId, seat('pc'), signal);
  await services.dispatcher.betweenTurns(() => expect(log.row(chatId, id).state).toBe('ended'));
});

test('the record holds what was said, as it reads now', async () => {
  const { calls, chatId, seat, services, mara, say } = await callingCompany();
  const id = calls.start(chatId, seat('pc'), signal);
  const lines = () => calls.row(chatId, id).record.lines.map(({ from, name, text }) => [from, name, text]);
  say(chatId, 'Not in the call.');
  const asked = say(chatId, 'Is it packd?', { meta: { call: { id, participant: 'device:phone' } } });
  const wrong = say(chatId, 'Yes, al', { authorId: mara, meta: { call: { id } } });
  expect(lines()).toEqual([
    ['device:phone', 'You', 'Is it packd?'],
    [`agent:${mara}`, 'Mara', 'Yes, al'],
  ]);

  calls.end(id);
  services.chats.edit(asked.id, 'Is it packed?', humanId);
  services.chats.removeMessage(wrong.id, mara);
  expect(lines()).toEqual([['device:phone', 'You', 'Is it packed?']]);
});

test('only the person answers a ring', async () => {
  const { calls, chatId, seat, services, ida, told } = await callingCompany();
  const now = services.clock.now();
  const ring = { by: ida, why: 'The door', until: now + 45 * secondMs };
  const by = { participant: `agent:${ida}`, name: 'Ida', pc: services.pcs.self()?.id };
  const record: CallRecord = { id: 'call_1', ...by, startedAt: now, lines: [], ring };
  calls.rows.post(chatId, 'Ida calls: The door', record);

  const answer = (from = seat('phone')) => calls.attach(chatId, 'call_1', from, { signal });
  expect(() => answer({ ...seat('phone'), personId: undefined })).toThrow('Only the person answers a ring.');
  expect(answer()).toMatchObject({ kind: 'answer', holder: calls.who('phone'), taken: { answered: true } });
  expect([calls.row(chatId, 'call_1').record.ring?.answeredAt, told]).toEqual([now, ['began']]);
});

test('whoever is no member of a chat joins its calls only where the chat is open to all', async () => {
  const { calls, services, seat, mara, ben, chat } = await callingCompany();
  const [group, room] = [{}, { room: true }].map((settings) => chat([mara, ben], { humans: false, settings }));
  expect(() => calls.start(group!, seat('pc'), signal)).toThrow(
    'You cannot be in this call: not a member of this group',
  );
  calls.start(room!, seat('pc'), signal);
  expect([group, room].map((id) => services.chats.isMember(id!, humanId))).toEqual([false, true]);
});

test("a call goes on at the person's other PC when the device that held it leaves", async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  for (const { devices } of [home, laptop]) vi.spyOn(devices, 'isOnline').mockReturnValue(true);
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const chatId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  const [here, there] = [callsOn(home), callsOn(laptop)];
  const id = here.calls.start(chatId, here.seat('pc'), signal);
  await meet();
  const both = () => [here, there].map(({ calls }) => inCall(calls.row(chatId, id).record));

  // A page asks again for its voice.
  for (let times = 0; times < 2; times++) there.calls.attach(chatId, id, there.seat('phone'), { signal });
  expect(there.calls.relaysTo(chatId, id)).toBe(home.pcs.self()?.id);
  await meet();
  expect(home.chats.messages(chatId).filter(({ body }) => body.endsWith('joined the call'))).toHaveLength(1);
  expect(both()).toEqual(['pc phone', 'pc phone']);

  // The PC that holds it would take back whatever else this one writes.
  expect(there.calls.write(id, (record) => ({ ...record, endedAt: 1 }))).toBeUndefined();
  there.calls.addToShare(id, { costUsd: 1 });
  await meet();
  expect(here.calls.row(chatId, id).record.byPc).toMatchObject([{ costUsd: 1 }]);

  here.calls.end(id, 'pc');
  await meet();
  expect([both(), here.told, there.told]).toEqual([['phone', 'phone'], ['began', 'goes on elsewhere'], ['began']]);

  here.calls.attach(chatId, id, here.seat('pc'), { signal, move: true });
  await meet();
  expect([both(), there.told]).toEqual([
    ['pc', 'pc'],
    ['began', 'goes on elsewhere'],
  ]);
  here.calls.end(id, 'pc');
  await meet();
  expect([both(), there.calls.rows.leftOpen()]).toEqual([['ended', 'ended'], []]);
});

test('calls for the whole team have one chat, whichever PC they start from', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const chatId = ensureCallsChat(home, mara);
  await meet();
  expect([ensureCallsChat(laptop, mara), isCallsChat(laptop, chatId)]).toEqual([chatId, true]);
});

test('of two calls that one person opened on PCs without a link, the later one goes on', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  for (const { devices } of [home, laptop]) vi.spyOn(devices, 'isOnline').mockReturnValue(true);
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const chatId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  await meet();
  const [here, there] = [callsOn(home), callsOn(laptop)];
  const first = here.calls.start(chatId, here.seat('pc'), signal);
  laptop.clock.advance(secondMs);
  const second = there.calls.start(chatId, there.seat('pc'), signal);
  await meet();
  const states = (pc: typeof here) => [first, second].map((id) => pc.calls.row(chatId, id).state);
  expect([states(here), states(there)]).toEqual([
    ['ended', 'running'],
    ['ended', 'running'],
  ]);
});
