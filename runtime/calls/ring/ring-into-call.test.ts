import { expect, onTestFinished, test, vi } from 'vitest';
import { companyRoomId, humanId } from '../../../common/ids.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { heldTargetsNamespace } from '../../devices/push/web-push.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { CompanyOfMembers, type PlayedPc } from '../../sync/members/company-of-members.test-support.ts';
import { Calls } from '../calls.ts';

/** The owner's PC and Ann's, who works for the company. */
async function twoPeople() {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  for (const { services } of [home, anns]) {
    services.calls.stop();
    new Calls(services, company.timers).reconcile();
    onTestFinished(() => services.calls.stop());
  }
  const mara = home.services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  await company.meet();
  return {
    company,
    home,
    office,
    anns,
    ann,
    mara,
    async call(members: string[]) {
      const scope = { kind: 'pick', members };
      const started = await callMethod(home.services, 'calls.start', { conversationId: '', scope });
      await company.settle();
      return { ...started, conversationId: started.live?.conversationId ?? '' };
    },
    people(callId: string) {
      const { people } = home.services.calls.live.hub.need(callId).state;
      return people.flatMap(({ id, state }) => (id === ann ? state : []));
    },
  };
}

test('in their chat alone, a call rings the colleague, and ends with a word about whoever does not come', async () => {
  const { company, home, anns, ann } = await twoPeople();
  const conversationId = openDirectChat(home.services, humanId, ann);
  await company.settle();
  const recent = async ({ services }: PlayedPc) =>
    (await callMethod(services, 'calls.recent', {})).calls.map(({ state }) => state);
  const call = async () => {
    const { callId } = await callMethod(home.services, 'calls.start', { conversationId });
    await company.settle();
    expect(ringsAt(anns)).toEqual([['ringing', expect.any(String), 'person']]);
    return callId;
  };
  await callMethod(anns.services, 'calls.decline', { callId: await call() });
  await company.settle();
  await call();
  await company.timers.pass(45 * secondMs);
  await company.settle();
  const said = home.services.chats.messages(conversationId).map(({ body }) => body);
  expect(said).toEqual([
    expect.stringMatching(/^Call from /),
    'Ann declined the call.',
    expect.stringMatching(/^Call from /),
    'Ann did not answer.',
  ]);
  expect([ringsAt(home), ringsAt(anns)]).toEqual([[], []]);
  expect([await recent(home), await recent(anns)]).toEqual([
    ['ended', 'ended'],
    ['missed', 'declined'],
  ]);

  anns.cut(home);
  await expect(callMethod(home.services, 'calls.start', { conversationId })).rejects.toThrow(
    'Ann cannot be called now: none of their devices can be reached.',
  );
  expect(home.services.chats.messages(conversationId)).toHaveLength(said.length);

  // A phone of hers takes pushes by way of another PC of the company.
  const { kv, numbers } = home.services;
  const keys = { p256dh: Buffer.alloc(65, 4).toString('base64url'), auth: Buffer.alloc(16).toString('base64url') };
  const data = { endpoint: 'https://push.example.org/ann', keys };
  const device = numbers.deviceByRef(anns.id)?.n;
  kv.set(heldTargetsNamespace, data.endpoint, { endpoint: data.endpoint, data, key: 'theirs', device, person: ann }, 0);
  expect(await callMethod(home.services, 'calls.start', { conversationId })).toMatchObject({
    callId: expect.any(String),
  });
});

test('a colleague calls the owner from her own PC, and any PC of theirs takes it or declines', async () => {
  const { company, home, office, anns, ann } = await twoPeople();
  const conversationId = openDirectChat(home.services, humanId, ann);
  await company.settle();
  const call = async () => {
    const begun = callMethod(anns.services, 'calls.start', { conversationId });
    await company.settle();
    const { callId } = await begun;
    await company.settle();
    expect(ringsAt(home)).toEqual([['ringing', 'Ann', 'person']]);
    return callId;
  };
  const callId = await call();
  await callMethod(home.services, 'calls.start', { conversationId, callId, join: true });
  await company.settle();
  const { people } = home.services.calls.live.hub.need(callId).state;
  expect(people.map(({ name, state }) => [name, state])).toEqual([
    [expect.any(String), 'in'],
    ['Ann', 'in'],
  ]);
  const windows = await callMethod(anns.services, 'calls.peers', { conversationId, callId });
  expect(windows.peers).toHaveLength(1);
  await company.timers.pass(45 * secondMs);
  for (const { services } of [home, anns]) await callMethod(services, 'calls.end', { callId });
  await company.settle();

  await callMethod(home.services, 'calls.decline', { callId: await call() });
  await company.settle();
  const said = home.services.chats.messages(conversationId).map(({ body }) => body);
  expect(said.filter((body) => /declined|did not answer/.test(body))).toEqual([
    expect.stringMatching(/declined the call.$/),
  ]);
  expect([ringsAt(home), ringsAt(anns)]).toEqual([[], []]);
  for (const pc of [home, office]) anns.cut(pc);
  await expect(callMethod(anns.services, 'calls.start', { conversationId })).rejects.toThrow(
    "The company's PC cannot be reached right now, so nobody was called.",
  );
});

const ringsAt = ({ services }: PlayedPc) =>
  services.calls.rings.live().map(({ state, agentName, calledBy }) => [state, agentName, calledBy]);

test('a new call with an agent and a colleague rings at her PC, where she joins it', async () => {
  const { company, home, anns, ann, mara, call, people } = await twoPeople();
  const { callId, conversationId, refused } = await call([mara, ann]);
  expect([refused, people(callId)]).toEqual([undefined, ['ringing']]);
  expect(ringsAt(anns)).toEqual([['ringing', expect.any(String), 'person']]);
  expect(anns.services.host).toMatchObject({ notices: [{ body: 'You are called into a call' }] });

  const joined = await callMethod(anns.services, 'calls.start', { conversationId, callId, join: true });
  await company.settle();
  expect([joined.apart, people(callId), ringsAt(anns)]).toEqual([true, ['in'], [['running', undefined, undefined]]]);
  expect(home.services.chats.get(conversationId)?.settings.calls).toBeUndefined();
  await callMethod(anns.services, 'calls.end', { callId });
  await company.settle();
  // Her ring would last for some time yet.
  expect([people(callId), ringsAt(anns)]).toEqual([[], [['running', undefined, undefined]]]);
  await callMethod(home.services, 'calls.invite', { callId, people: [ann] });
  await company.settle();
  expect([people(callId), ringsAt(anns)[0]?.[0]]).toEqual([['ringing'], 'ringing']);
  await callMethod(home.services, 'calls.end', { callId });
  await company.settle();
  expect((await call([ann, mara])).conversationId).toBe(conversationId);
});

test('a colleague comes into a call in the company room from her own PC', async () => {
  const { company, home, anns, ann, people } = await twoPeople();
  home.services.chats.setMembers(companyRoomId, { add: [ann] }, humanId);
  const { callId } = await callMethod(home.services, 'calls.start', { conversationId: companyRoomId });
  await company.settle();
  const [running] = (await callMethod(anns.services, 'calls.recent', {})).calls;
  await callMethod(anns.services, 'calls.start', { conversationId: running!.conversationId, callId, join: true });
  await company.settle();
  expect(people(callId)).toEqual(['in']);
});

test('what she says last is done, and she is gone though her PC could not say so', async () => {
  const { company, home, anns, ann, mara, call, people } = await twoPeople();
  const { callId, conversationId } = await call([mara, ann]);
  const join = () => callMethod(anns.services, 'calls.start', { conversationId, callId, join: true });
  await join();
  await company.settle();
  anns.cut(home);
  await callMethod(anns.services, 'calls.end', { callId });
  expect(people(callId)).toEqual(['in']);
  await company.meet(home, anns);
  expect(people(callId)).toEqual([]);

  await join();
  await company.settle();
  await callMethod(home.services, 'calls.end', { callId });
  await company.settle();
  const speech = { source: 'endpoint', live: true, call: callId };
  await callMethod(anns.services, 'messages.send', { conversationId, body: 'Mara, book the room.', speech });
  await callMethod(anns.services, 'calls.end', { callId });
  await company.settle();
  expect(home.services.calls.log.row(conversationId, callId).state).toBe('ended');
  expect(home.services.wakes.list(mara)).toHaveLength(1);
});

test('a ring at her PC ends when she declines it, and by itself; without a device in reach nothing rings', async () => {
  const { company, home, anns, ann, mara, call, people } = await twoPeople();
  const { callId } = await call([mara, ann]);
  await callMethod(anns.services, 'calls.decline', { callId });
  await company.settle();
  expect([people(callId), ringsAt(anns)]).toEqual([[], [['running', undefined, undefined]]]);

  const { push } = home.services.pwa;
  const data = { endpoint: 'https://push.example/1', keys: { p256dh: '', auth: '' } };
  vi.spyOn(push, 'ownTargets').mockResolvedValue([{ data, key: '', deviceId: 'phone' }]);
  const pushed = vi.spyOn(push, 'push').mockResolvedValue(1);
  const invite = () => callMethod(home.services, 'calls.invite', { callId, people: [ann] });
  await invite();
  await company.settle();
  expect([people(callId), ringsAt(anns)[0]?.[0]]).toEqual([['ringing'], 'ringing']);
  await callMethod(anns.services, 'calls.decline', { callId });
  await company.timers.pass(20 * secondMs);
  await invite();
  await company.timers.pass(25 * secondMs);
  expect(pushed).toHaveBeenCalledTimes(3);
  await company.timers.pass(20 * secondMs);
  expect(people(callId)).toEqual([]);
  const tag = `call:${callId}:${ann}`;
  expect(pushed.mock.calls.map(([, payload]) => payload)).toMatchObject([
    { tag, ring: true },
    { clear: tag },
    { tag, ring: true },
    { clear: tag },
  ]);
  vi.restoreAllMocks();
  anns.cut(home);
  expect(await invite()).toMatchObject({ refused: [{ name: 'Ann', why: 'none of their devices can be reached' }] });
});

test('a colleague whose name is the owner’s, too, is not taken for them', async () => {
  const { home, ann, mara, call, people } = await twoPeople();
  home.services.settings.update({ profile: { name: 'Ann' } });
  const { callId, refused } = await call([mara, ann]);
  expect([refused, people(callId)]).toEqual([undefined, ['ringing']]);
});
