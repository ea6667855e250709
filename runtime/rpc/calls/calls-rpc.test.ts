import { expect, test, vi } from 'vitest';
import { callPerson } from '../../../common/calls/call-ids.ts';
import type { callMethods } from '../../../common/methods/calls.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { admitColleague, pairPhone } from '../../../tests/support/test-server.ts';
import { callingCompany, inCall, reachPcOf } from '../../calls/log/calls.test-support.ts';
import { joinNoteLine } from '../../calls/log/join-note.ts';
import { ringIntoCall } from '../../calls/ring/ring-into-call.ts';
import { mayHear } from '../../security/others-chats.ts';
import { eventDataFor } from '../../server/rpc/events/event-filter.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { eventDataForColleague } from '../callers/colleague-events.ts';

async function companyInCall() {
  const company = await callingCompany();
  const { services, chat, mara, ben } = company;
  pairPhone(services);
  const group = chat([mara, ben]);
  const { callId } = await callMethod(services, 'calls.start', { conversationId: group });
  return { ...company, group, callId };
}

test('agents and scripts have no way into calls but their tools', async () => {
  const { services, group: conversationId, callId, mara, calls } = await companyInCall();
  const [session, about] = [{ sessionId: 'rts_1' }, { callId, conversationId }];
  const params: Record<keyof typeof callMethods, object> = {
    'calls.start': { conversationId },
    'calls.end': { callId },
    'calls.decline': { callId },
    'calls.live': {},
    'calls.reading': { callId, messageId: 'msg_1', on: true },
    'calls.turn': { callId, heardMs: 1, answerMs: 2, speakMs: 3, heardBy: 'local', answeredBy: 'turn' },
    'calls.realtimeOpen': { conversationId },
    'calls.realtimeSend': { ...session, audio: '' },
    'calls.realtimePull': session,
    'calls.realtimeInterrupt': session,
    'calls.realtimeClose': session,
    'calls.peers': about,
    'calls.signal': { ...about, to: 'anns/device:pc', data: { op: 'hello' } },
    'calls.state': { callId },
    'calls.stop': { callId },
    'calls.resume': { callId },
    'calls.share': { callId, kind: 'screen' },
    'calls.lookFrame': { requestId: 1, frames: [] },
    'calls.role': { callId, agentId: mara, role: 'out' },
    'calls.floorTap': { callId, agentId: mara, op: 'grant' },
    'calls.invite': { callId, agents: [mara] },
    'calls.recent': {},
    'calls.engines': { conversationId },
    'calls.voiceOffer': { callId, sdp: 'v=0' },
    'calls.voiceEvents': { callId, events: [] },
    'calls.voiceMiss': { ...about, engine: 'gpt-live', why: 'no line' },
    'calls.audioPort': {},
  };
  for (const scope of [callers.agent(mara), callers.script])
    for (const [method, given] of Object.entries(params))
      await expect(callMethod(services, method, given, scope), method).rejects.toMatchObject({ code: 'forbidden' });
  expect([inCall(calls.row(conversationId, callId).record), calls.shares(callId)]).toEqual(['pc', []]);
  // The list of calls has the last words of each.
  for (const agentId of [mara, undefined]) expect(mayHear(services, agentId, 'calls.live', { calls: [] })).toBe(false);
});

test('a member sees, stops and lets go on the calls of their own chats, and learns nothing of other work', async () => {
  const { services, group, callId, mara } = await companyInCall();
  const link = admitColleague(services, 'Max');
  const max = callers.colleague(link.personId, 'member', link);
  const ask = (method: 'calls.state' | 'calls.stop' | 'calls.resume') => callMethod(services, method, { callId }, max);
  for (const method of ['calls.state', 'calls.stop', 'calls.resume'] as const)
    await expect(ask(method)).rejects.toThrow('Chat not found.');
  const listed = async () => (await callMethod(services, 'calls.live', {}, max)).calls;
  expect(await listed()).toEqual([]);

  const { hub } = services.calls.live;
  const call = hub.need(callId);
  hub.heard(call, 'Before Max came.', 'person-mic');
  services.clock.advance(secondMs);
  services.chats.setMembers(group, { add: [link.personId] }, 'human');
  hub.heard(call, 'Hello Max.', 'person-mic');
  call.change({ agents: call.state.agents.map((agent) => ({ ...agent, working: true, doing: 'Paying Ann' })) });

  const state = await callMethod(services, 'calls.state', { callId }, max);
  expect(state.caption.map(({ text }) => text)).toEqual(['Hello Max.']);
  expect(state).toMatchObject({ people: [{ id: 'owner' }], agents: [{ agentId: mara, working: true }, {}] });
  expect(JSON.stringify(state)).not.toContain('Paying');
  expect(eventDataForColleague(services, max, 'calls.state', call.state)).toEqual(state);
  const { rowId } = services.calls.rings.live()[0]!;
  expect(await listed()).toEqual([{ callId, rowId, conversationId: group, state: 'running' }]);
  expect([await ask('calls.stop'), await ask('calls.resume')]).toEqual([{ stopped: [] }, { resumed: [] }]);
  const privately = { agentId: mara, conversationId: 'c99', ran: true, parts: [], doing: '', wokenBy: [] };
  call.write((record) => ({ ...record, stop: { at: 1, by: 'button', explained: 0, work: [privately] } }));
  await expect(ask('calls.resume')).rejects.toThrow('only the owner can continue it');
});

test('the person gives agents their roles, and asks others in', async () => {
  const { services, group, callId, mara, ben, ida, theo, ann, timers } = await companyInCall();
  reachPcOf(services, ann);
  const role = (agentId: string, to: string) => callMethod(services, 'calls.role', { callId, agentId, role: to });
  const rolesOf = ({ agents }: Awaited<ReturnType<typeof role>>) => agents.map((agent) => agent.role).join(' ');
  expect([rolesOf(await role(ben, 'in')), rolesOf(await role(ben, 'out'))]).toEqual(['in in', 'in out']);
  await expect(role('a99', 'in')).rejects.toThrow('No such agent.');
  await role(theo, 'out');
  expect(services.chats.isMember(group, theo)).toBe(false);

  services.agents.archive(theo);
  const invite = (people: string[] = []) =>
    callMethod(services, 'calls.invite', { callId, agents: [mara, theo, ida], people });
  expect(await invite([ann])).toMatchObject({
    added: ['Ida'],
    refused: [
      { name: 'Mara', why: 'already in the call' },
      { name: 'Theo', why: 'no active agent' },
      { name: 'Ann', why: expect.stringContaining('add them to the chat first') },
    ],
  });
  services.chats.setMembers(group, { add: [ann] }, 'human');
  expect(await invite([ann])).toMatchObject({ added: [], ringing: [{ person: ann, devices: ['anns'] }] });
  const anns = async () =>
    (await callMethod(services, 'calls.state', { callId })).people.find(({ id }) => id === ann)?.state;
  expect(await anns()).toBe('ringing');
  await timers.pass(45 * secondMs);
  expect(await anns()).toBeUndefined();

  const direct = services.chats.create({ agentIds: [mara], createdBy: 'human', settings: { direct: true } }).id;
  const { callId: own } = await callMethod(services, 'calls.start', { conversationId: direct });
  await expect(callMethod(services, 'calls.role', { callId: own, agentId: ben, role: 'in' })).rejects.toThrow(
    'This agent cannot come in: this call is in a private 1:1 chat – start a group call.',
  );
});

test('whoever is rung into a running call joins that one, and whoever calls back answers', async () => {
  const { services, chatId, calls, seat, mara } = await callingCompany();
  const { rings } = services.calls;
  const start = (callId?: string) => callMethod(services, 'calls.start', { conversationId: chatId, callId });
  const anns = calls.start(chatId, seat('guest', callPerson('user:9')), new AbortController().signal);
  const { callId: rung } = await rings.ring({
    whose: ownersWords,
    conversationId: chatId,
    agentId: mara,
    why: 'Ann asks for you',
  });
  expect(await start(rung)).toMatchObject({ callId: anns, joined: true });
  await Promise.resolve();
  expect(rings.live().map((call) => [call.callId, call.last?.text])).toEqual([[anns, 'Ann asks for you']]);
  calls.end(anns);

  const { callId } = await rings.ring({ whose: ownersWords, conversationId: chatId, agentId: mara, why: 'Lunch' });
  const recent = await callMethod(services, 'calls.recent', { limit: 1 });
  expect(recent.calls).toMatchObject([{ state: 'ringing', ring: { why: 'Lunch' } }]);
  expect(await start()).toMatchObject({ callId, say: 'Lunch' });
});

test('a colleague who comes while they are rung is in the call, and does not ring on', async () => {
  const { services, group, callId, ann } = await companyInCall();
  reachPcOf(services, ann);
  services.chats.setMembers(group, { add: [ann] }, 'human');
  const call = services.calls.live.hub.need(callId);
  const ringing = ringIntoCall(services, call, { personId: ann, why: 'We need you' });
  const device = { participant: 'device:pc', name: "Ann's PC", pc: 'anns', person: 'Ann' };
  services.chats.send(joinNoteLine(group, { callId, device, left: false }));
  await ringing;
  expect(call.state.people).toMatchObject([{ id: 'human' }, { name: 'Ann', state: 'in' }]);
});

test('a phone rings as it may, and not as the PC does', async () => {
  const { services, mara, chatId } = await callingCompany();
  for (const id of ['dev_phone001', 'dev_tablet01']) pairPhone(services, id);
  services.settings.update({ calls: { devices: { dev_phone001: 'display' } } });
  await toolsOf(services, mara, { conversationId: chatId })('chat.call', { to: 'human' });
  const ask = async (scope?: CallerScope) => (await callMethod(services, 'calls.live', {}, scope)).calls;
  const tablet = { kind: 'device', deviceId: 'dev_tablet01', secure: true } as const;
  const scopes = [callers.window, callers.phone, tablet];
  expect((await Promise.all(scopes.map(ask))).map(([call]) => call?.alert)).toEqual(['sound', 'display', 'sound']);
  const event = eventDataFor(callers.phone, 'calls.live', { calls: await ask() });
  expect(event).toMatchObject({ calls: [{ alert: 'display' }] });
});

test('a voice that did not come up is told of once, and never by a device beside it', async () => {
  const { services, group: conversationId, callId } = await companyInCall();
  const miss = (scope?: CallerScope) =>
    callMethod(services, 'calls.voiceMiss', { conversationId, callId, engine: 'gpt-live', why: 'no line' }, scope);
  await callMethod(services, 'calls.start', { conversationId, callId, join: true }, callers.phone);
  expect(await miss(callers.phone)).toEqual({ line: '' });
  const line = expect.stringMatching(/^GPT-Live didn't connect: realtime voice is off .* – using the free voice\.$/);
  expect([await miss(), await miss()]).toEqual([{ line }, { line }]);
  expect(services.chats.messages(conversationId).filter(({ body }) => body.startsWith('GPT-Live'))).toHaveLength(1);
});

test('a call for picked members runs where they all are', async () => {
  const { services, group, callId, mara, ben, ida, ann } = await companyInCall();
  reachPcOf(services, ann);
  await callMethod(services, 'calls.end', { callId });
  const start = async (members: string[], conversationId = group) => {
    const started = await callMethod(services, 'calls.start', { conversationId, scope: { kind: 'pick', members } });
    await callMethod(services, 'calls.end', { callId: started.callId });
    services.clock.advance(secondMs);
    return started.live;
  };
  expect(await start([ben])).toMatchObject({
    conversationId: group,
    lead: ben,
    agents: [{ role: 'out' }, { role: 'in' }],
  });
  const elsewhere = await start([ida, ben]);
  expect(elsewhere).toMatchObject({ scope: 'pick', lead: ida });
  expect(services.chats.get(elsewhere?.conversationId ?? '')?.title).toBe('Calls');
  expect(await start([ann], '')).toMatchObject({ scope: 'chat', people: [{}, { id: ann, state: 'ringing' }] });

  const { calls } = await callMethod(services, 'calls.recent', { limit: 2 });
  expect(calls.map(({ state, agents }) => [state, agents])).toEqual([
    ['ended', []],
    ['ended', ['Ida', 'Ben']],
  ]);
  await expect(
    callMethod(services, 'calls.start', { conversationId: group, scope: { kind: 'pick', members: [] } }),
  ).rejects.toThrow('pick: members, 1–40 ids');
  expect(services.chats.isMember(group, mara)).toBe(true);
});

test('a call whose PC is out of reach is listed as lost, and what a colleague missed there not at all', async () => {
  const { services, calls, chatId, mara, ann } = await callingCompany();
  reachPcOf(services, ann);
  const now = services.clock.now();
  const device = { participant: 'device:pc', name: "Ann's PC", pc: 'anns', personId: callPerson('user:2') };
  const record = { ...device, startedAt: now, lines: [] };
  calls.rows.post(chatId, 'Call from Ann', { ...record, id: 'call_run' });
  calls.rows.post(chatId, 'Mara calls', { ...record, id: 'call_ring', ring: { by: mara, why: 'The van', until: now } });
  const listed = async () =>
    (await callMethod(services, 'calls.recent', {})).calls.map(({ callId, lost }) => [callId, lost]);
  expect(await listed()).toEqual([['call_run', undefined]]);
  vi.mocked(services.devices.isOnline).mockReturnValue(false);
  expect(await listed()).toEqual([['call_run', true]]);
  // The page would say that there were none.
  vi.spyOn(services.chats.messageStore, 'recentCallRows').mockImplementation(() => expect.fail('disk I/O error'));
  await expect(listed()).rejects.toThrow('disk I/O error');
});
