import { expect, test, vi } from 'vitest';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import type { PeerHandler } from '../../devices/link/peer-method-roles.ts';
import { CallPeers } from './call-peers.ts';
import { callingCompany, connection, inCall } from './calls.test-support.ts';

test("the windows of two people's PCs find each other in a call, and nobody else gets in between", async () => {
  const { services, calls, chatId, seat, ann, heard } = await callingCompany();
  const { devices, pcs, chats } = services;
  const register = vi.spyOn(devices, 'register');
  const call = vi.spyOn(devices, 'call').mockResolvedValue({ ok: true } as never);
  const peers = new CallPeers(services, calls);
  const answer = register.mock.calls[0]?.[1] as PeerHandler;
  pcs.store.upsert(testDevice('anns', { status: 'online', personId: ann, user: 2 }));
  pcs.emit('anns');

  const { signal } = connection();
  const callId = calls.start(chatId, seat('pc'), signal);
  const about = { conversationId: chatId, callId };
  const device = { participant: 'device:pc', name: "Ann's PC", pc: 'anns', person: 'Ann' };
  const ask = (params: object, caller = 'anns') => answer({ ...about, ...params }, caller, signal);
  const joins = { op: 'note', device };
  expect(() => ask(joins)).toThrow('That person is not in this chat.');
  chats.setMembers(chatId, { add: [ann] }, 'human');
  expect(() => ask({ op: 'note', device: { ...device, pc: 'other' } })).toThrow("Only the device's own PC");
  ask({ op: 'note', device: { ...device, person: 'the owner', personId: seat('pc').personId } });
  const { record } = calls.row(chatId, callId);
  expect([inCall(record), record.joined]).toMatchObject(['pc pc', [{ person: 'Ann' }]]);
  expect(record.joined?.[0]?.personId).not.toBe(seat('pc').personId);

  const me = calls.who('pc');
  expect(peers.of(chatId, callId, 'pc')).toEqual({ me, peers: [{ id: 'anns/device:pc', name: 'Ann' }] });
  expect(peers.of(chatId, callId, 'phone').peers).toEqual([]);
  const offer = { op: 'offer', sdp: 'v=0' } as const;
  expect(await peers.send(chatId, callId, 'pc', 'anns/device:pc', offer)).toBe(true);
  expect(await peers.send(chatId, callId, 'pc', 'other/device:pc', offer)).toBe(false);
  const sent = { op: 'signal', ...about, from: me, to: 'anns/device:pc', data: offer };
  expect(call.mock.calls.filter(([, method]) => method === 'calls.peer')).toEqual([
    ['anns', 'calls.peer', sent, expect.anything()],
  ]);

  const signals = heard('calls.signal');
  const says = { op: 'signal', from: 'anns/device:pc', to: me, data: offer };
  ask(says);
  for (const wrong of [{ from: 'other/device:pc' }, { to: calls.who('phone') }, { data: { op: 'ice' } }])
    expect(() => ask({ ...says, ...wrong })).toThrow('Not a call signal for this PC.');
  expect(signals).toEqual([{ ...about, from: says.from, data: offer }]);

  chats.setMembers(chatId, { remove: [ann] }, 'human');
  peers.sendOut();
  expect([inCall(calls.row(chatId, callId).record), peers.of(chatId, callId, 'pc').peers]).toEqual(['pc', []]);
  chats.setMembers(chatId, { add: [ann] }, 'human');
  ask(joins);

  // The holder goes, and the call stays open for the colleague until she goes as well. Only her PC reads to somebody now.
  vi.spyOn(devices, 'isOnline').mockReturnValue(true);
  const reading = vi.fn();
  vi.spyOn(services.calls.voices, 'main').mockReturnValue({ reading } as never);
  const reads = { op: 'reading', messageId: 'msg_1', on: true };
  expect(() => ask(reads)).toThrow("Only the person's own devices");
  calls.end(callId, 'pc');
  expect(inCall(calls.row(chatId, callId).record)).toBe('– pc');
  ask(reads);
  expect(reading).toHaveBeenCalledWith('msg_1', true, undefined);
  ask({ ...joins, left: true });
  expect(inCall(calls.row(chatId, callId).record)).toBe('ended');
});
