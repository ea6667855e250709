import { expect, onTestFinished, test } from 'vitest';
import { callKey } from '../../../common/calls/call-ids.ts';
import { humanId } from '../../../common/ids.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { settleDeviceRelations } from '../../devices/company/relations.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { CompanyOfMembers, type PlayedPc } from '../../sync/members/company-of-members.test-support.ts';
import { Calls } from '../calls.ts';

/** Ann and Bob work for the owner, each on a PC of their own. Their chat is open. */
async function annAndBob() {
  const played = await CompanyOfMembers.start();
  const { company, home, office, anns, bobs, bob } = played;
  for (const { services } of [home, office, anns, bobs]) {
    services.calls.stop();
    new Calls(services, company.timers).reconcile();
    onTestFinished(() => services.calls.stop());
  }
  await company.meet();
  const { id: conversationId } = await callMethod(anns.services, 'chats.direct', { memberId: bob });
  await company.settle();
  const start = async ({ services }: PlayedPc, callId?: string) => {
    const begun = callMethod(services, 'calls.start', { conversationId, callId, join: callId !== undefined });
    begun.catch(() => {});
    await company.settle();
    const { callId: id } = await begun;
    await company.settle();
    return id;
  };
  return {
    ...played,
    conversationId,
    start,
    async talk() {
      const callId = await start(anns);
      await start(bobs, callId);
      return callId;
    },
    async end({ services }: PlayedPc, callId: string) {
      await callMethod(services, 'calls.end', { callId });
      await company.settle();
    },
    async peers({ services }: PlayedPc, callId: string) {
      return (await callMethod(services, 'calls.peers', { conversationId, callId })).peers;
    },
    said: () => home.services.chats.messages(conversationId).map(({ body }) => body),
    state: (callId: string) => home.services.calls.log.row(conversationId, callId).state,
  };
}

async function listed({ services }: PlayedPc) {
  const { calls } = await callMethod(services, 'calls.live', {});
  return calls.map(({ state, agentName, calledBy }) => [state, agentName, calledBy]);
}

test('two colleagues call each other, and their windows meet through the company’s PC, which shows its owner nothing', async () => {
  const { home, anns, bobs, start, end, peers, state, conversationId } = await annAndBob();
  for (const hangsUp of [anns, bobs]) {
    const callId = await start(anns);
    expect([await listed(bobs), await listed(home)]).toEqual([[['ringing', 'Ann', 'person']], []]);
    await start(bobs, callId);
    for (const [pc, other, name] of [
      [anns, bobs, 'Bob'],
      [bobs, anns, 'Ann'],
    ] as const) {
      const heard: unknown[] = [];
      const stop = other.services.bus.on('calls.signal', ({ from }) => heard.push(from));
      const [peer] = await peers(pc, callId);
      const signal = { conversationId, callId, to: peer?.id ?? '', data: { op: 'hello' } as const };
      expect([peer?.name, await callMethod(pc.services, 'calls.signal', signal)]).toEqual([name, { sent: true }]);
      expect(heard).toEqual([callKey({ pc: pc.id, participant: 'device:pc' })]);
      stop();
    }
    const speech = { source: 'endpoint', live: true, call: callId };
    await callMethod(hangsUp.services, 'messages.send', { conversationId, body: 'Bye!', speech });
    await end(hangsUp, callId);
    expect([state(callId), await listed(anns), await listed(bobs)]).toEqual(['ended', [], []]);
  }
  expect(
    home.services.chats.messages(conversationId).filter(({ body, meta }) => body === 'Bye!' && !meta.call),
  ).toEqual([]);
  expect((await callMethod(home.services, 'calls.recent', {})).calls).toEqual([]);
});

test('whoever comes into the chat during a call is rung into it, and learns nothing of what was said before', async () => {
  const { company, home, bobs, bob } = await annAndBob();
  const { services } = home;
  const mara = services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = services.chats.create({ title: 'Raises', agentIds: [mara], createdBy: humanId }).id;
  const { callId } = await callMethod(services, 'calls.start', { conversationId });
  const say = async (body: string) => {
    const speech = { source: 'endpoint', live: true, call: callId };
    await callMethod(services, 'messages.send', { conversationId, body, speech });
    await company.settle();
  };
  await say('Bob gets no raise.');
  services.chats.setMembers(conversationId, { add: [bob] }, humanId);
  await company.settle();
  await callMethod(services, 'calls.invite', { callId, people: [bob] });
  await company.settle();
  expect(await listed(bobs)).toEqual([['ringing', 'A colleague', 'person']]);

  const joined = callMethod(bobs.services, 'calls.start', { conversationId, callId, join: true });
  await company.settle();
  await joined;
  await say('Hello Bob.');
  await callMethod(bobs.services, 'calls.end', { callId });
  await callMethod(services, 'calls.end', { callId });
  services.calls.log.addToSummary(callId, { text: 'Bob gets no raise.' });
  await company.settle();
  const heard = JSON.stringify(bobs.services.chats.messages(conversationId));
  expect([heard.includes('Hello Bob.'), heard.includes('raise')]).toEqual([true, false]);
  expect(await listed(bobs)).toEqual([]);
});

test('nothing that is said before somebody accepts reaches the chat, nor what is said after they have declined', async () => {
  const { company, anns, bobs, start, end, said, conversationId } = await annAndBob();
  const say = (body: string, call?: string) => {
    const speech = { source: 'endpoint', live: true, ...(call && { call }) };
    return callMethod(anns.services, 'messages.send', { conversationId, body, speech });
  };
  const unheard = async () => (await callMethod(anns.services, 'calls.live', {})).calls.map((call) => call.unheard);
  const refused = 'Nobody else is in the call yet, so nothing was sent.';
  await expect(say('Is he there?')).rejects.toThrow(refused);
  const declined = await start(anns);
  expect(await unheard()).toEqual([true]);
  await expect(say('He never picks up.', declined)).rejects.toThrow(refused);
  await callMethod(bobs.services, 'calls.decline', { callId: declined });
  await company.settle();
  await expect(say('Typical.', declined)).rejects.toThrow(refused);

  const callId = await start(anns);
  await start(bobs, callId);
  expect(await unheard()).toEqual([undefined]);
  await say('Hello Bob.', callId);
  await end(bobs, callId);
  await say('Bye!', callId);
  await company.settle();
  expect(said().filter((body) => !/^(Call from|Bob|Ann) /.test(body))).toEqual(['Hello Bob.', 'Bye!']);
});

test('a call that comes to nothing says so by name, whoever is out of reach', async () => {
  const { company, home, office, anns, bobs, start, state, said, conversationId } = await annAndBob();
  const declined = await start(anns);
  await callMethod(bobs.services, 'calls.decline', { callId: declined });
  await company.settle();
  const missed = await start(anns);
  await company.timers.pass(45 * secondMs);
  await company.settle();
  expect([declined, missed].map(state)).toEqual(['ended', 'ended']);
  const lines = said();
  expect(lines.filter((line) => /^Bob/.test(line))).toEqual(['Bob declined the call.', 'Bob did not answer.']);
  bobs.services.settings.update({ notifications: { quietHours: { from: '00:00', to: '23:59' } } });
  await start(anns);
  expect((await callMethod(bobs.services, 'calls.live', {})).calls).toMatchObject([{ alert: 'display' }]);
  await company.timers.pass(45 * secondMs);
  await company.settle();

  for (const [pc, old, why] of [
    [home, bobs, 'Bob cannot be called now: their PC runs an older Tamsel.'],
    [anns, home, "Nobody was called: the company's PC runs an older Tamsel."],
  ] as const) {
    const { store } = pc.services.pcs;
    store.patch(old.id, { caps: { version: '0.3.53' } });
    await expect(start(anns)).rejects.toThrow(why);
    store.patch(old.id, { caps: {} });
  }

  for (const pc of [home, office]) bobs.cut(pc);
  await expect(start(anns)).rejects.toThrow('Bob cannot be called now: none of their devices can be reached.');
  for (const pc of [home, office]) anns.cut(pc);
  await expect(start(anns)).rejects.toThrow("The company's PC cannot be reached right now, so nobody was called.");
  const rows = home.services.chats.messages(conversationId).filter(({ meta }) => meta.call);
  expect(rows).toHaveLength(3);
});

/** Carl leads the company with the owner, on a PC of his own. */
async function withCarl() {
  const played = await annAndBob();
  const { company, home, office } = played;
  const carl = home.services.people.save({ name: 'Carl', role: 'ceo' }).id;
  const carls = await company.join(home, 'carls', carl);
  for (const { services } of [home, office]) settleDeviceRelations(services);
  carls.services.calls.stop();
  new Calls(carls.services, company.timers).reconcile();
  onTestFinished(() => carls.services.calls.stop());
  await company.meet();
  return { ...played, carl, carls };
}

test('a partner who is taken out of a chat is out of its call', async () => {
  const { company, home, carls, carl, bob } = await withCarl();
  const { chats, calls } = home.services;
  const chat = chats.create({ title: 'Plans', agentIds: [], people: [carl, bob], createdBy: humanId });
  await company.settle();
  const enter = async ({ services }: PlayedPc, callId?: string) => {
    const entered = callMethod(services, 'calls.start', {
      conversationId: chat.id,
      callId,
      join: callId !== undefined,
    });
    await company.settle();
    return (await entered).callId;
  };
  const callId = await enter(home);
  await enter(carls, callId);
  await company.settle();
  const pcs = () => calls.log.participants(callId).map(({ pc }) => home.services.pcs.store.get(pc ?? '')?.name);
  expect(pcs()).toHaveLength(2);
  chats.setMembers(chat.id, { remove: [bob] }, humanId);
  expect(pcs()).toHaveLength(2);
  chats.setMembers(chat.id, { remove: [carl] }, humanId);
  await company.settle();
  expect(pcs()).toHaveLength(1);
});

test('the owner and a partner call each other, and whoever declines is named', async () => {
  const { company, home, carls, carl } = await withCarl();
  const { id: conversationId } = await callMethod(home.services, 'chats.direct', { memberId: carl });
  await company.settle();
  for (const [caller, called, name] of [
    [home, carls, 'Carl'],
    [carls, home, 'A colleague'],
  ] as const) {
    const begun = callMethod(caller.services, 'calls.start', { conversationId });
    await company.settle();
    const { callId } = await begun;
    await company.settle();
    expect(await listed(called)).toMatchObject([['ringing', expect.any(String), 'person']]);
    await callMethod(called.services, 'calls.decline', { callId });
    await company.settle();
    expect(caller.services.chats.messages(conversationId).at(-1)?.body).toBe(`${name} declined the call.`);
  }
});

test('two who call each other at the same time are in one call', async () => {
  const { company, anns, bobs, peers, said, conversationId } = await annAndBob();
  const calls = [anns, bobs].map(({ services }) => callMethod(services, 'calls.start', { conversationId }));
  await company.settle();
  const [hers, his] = await Promise.all(calls);
  await company.settle();
  expect(hers?.callId).toBe(his?.callId);
  await company.timers.pass(45 * secondMs);
  await company.settle();
  for (const pc of [anns, bobs]) expect(await peers(pc, hers?.callId ?? '')).toHaveLength(1);
  expect(said().filter((line) => /did not answer/.test(line))).toEqual([]);
});

test('who accepts as the link breaks is in the call once their PC has found the company’s again', async () => {
  const { company, home, anns, bobs, start, state, said, peers } = await annAndBob();
  const callId = await start(anns);
  bobs.cutAfter(1, home);
  await start(bobs, callId);
  await company.meet();
  await company.timers.pass(45 * secondMs);
  await company.settle();
  expect([state(callId), said().filter((line) => /^Bob/.test(line))]).toEqual(['running', ['Bob joined the call']]);
  expect(await peers(bobs, callId)).toHaveLength(1);
});

test('their call is over for both once one of them is removed, or the company’s PC was killed', async () => {
  const { company, home, anns, bobs, ann, talk, state, end } = await annAndBob();
  const killed = await talk();
  home.services.calls.stop();
  new Calls(home.services, company.timers).reconcile();
  await company.timers.pass(30 * secondMs);
  await company.settle();
  expect([state(killed), await listed(anns), await listed(bobs)]).toEqual(['ended', [], []]);
  for (const pc of [anns, bobs]) await end(pc, killed);

  const callId = await talk();
  await company.part(anns, home, ann, true);
  await company.settle();
  expect([state(callId), await listed(anns), await listed(bobs)]).toEqual(['ended', [], []]);
});

test('an altered PC reaches nobody by calls that it is no part of', async () => {
  const { company, home, anns, bobs, ann, start, conversationId } = await annAndBob();
  const { services } = home;
  const owner = services.chats.create({ title: 'Notes', agentIds: [], createdBy: humanId }).id;
  const hers = openDirectChat(services, humanId, ann);
  await company.settle();
  const ask = (params: object) => {
    const asked = bobs.call(home.id, 'calls.peer', params);
    asked.catch(() => {});
    return company.settle(200).then(() => asked);
  };
  for (const chat of [owner, hers])
    await expect(ask({ op: 'begin', conversationId: chat })).rejects.toThrow('the one other person of a chat');
  expect(await listed(home)).toEqual([]);

  const heard: unknown[] = [];
  for (const pc of [home, anns]) pc.services.bus.on('calls.signal', (signal) => heard.push(signal));
  const [annsWindow, bobsWindow, danas] = [anns, bobs, home].map(({ id }) =>
    callKey({ pc: id, participant: 'device:pc' }),
  );
  const signal = { op: 'signal', from: bobsWindow, to: annsWindow, data: { op: 'hello' } };
  const { callId } = await callMethod(services, 'calls.start', { conversationId: hers });
  await company.settle();
  await callMethod(anns.services, 'calls.start', { conversationId: hers, callId, join: true });
  await company.settle();
  await expect(ask({ ...signal, conversationId: hers, callId })).rejects.toThrow('not in this chat');
  await callMethod(services, 'calls.end', { callId });
  await company.settle();

  const theirs = { ...signal, conversationId, callId: await start(anns) };
  const wrong = 'Not a call signal';
  await expect(ask(theirs)).rejects.toThrow(wrong);
  await start(bobs, theirs.callId);
  for (const change of [{ from: annsWindow }, { to: danas }, { to: `${home.id}/device:x` }, { data: { op: 'run' } }])
    await expect(ask({ ...theirs, ...change })).rejects.toThrow(wrong);
  expect(heard).toEqual([]);
  const joins = (participant: string) =>
    ask({ ...theirs, op: 'note', device: { participant, name: 'x', pc: bobs.id } });
  await expect(joins(`device:${'x'.repeat(1000)}`)).rejects.toThrow("Only the device's own PC");
  await Promise.allSettled(Array.from({ length: 30 }, (_, at) => joins(`device:${at}`)));
  expect(services.calls.log.record(conversationId, theirs.callId)?.joined).toHaveLength(21);

  const many = await Promise.allSettled(Array.from({ length: 400 }, () => ask(theirs)));
  expect(many.filter(({ status }) => status === 'fulfilled')).toHaveLength(300);
  expect(heard).toHaveLength(300);
});
