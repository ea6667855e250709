import { expect, test, vi } from 'vitest';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { twoOpenPcs } from '../../sync/kinds/tables/two-open-pcs.test-support.ts';
import { ownersWords, wordsFor } from '../../visibility/whose-words.ts';
import { Calls } from '../calls.ts';
import { callingCompany, callsOn, connection, inCall } from '../log/calls.test-support.ts';
import { ringPerson } from './ring-request.ts';

const { signal } = connection();
const asked = { why: 'The van', devices: 'auto', alert: 'sound' } as const;

async function ringingCompany() {
  const company = await callingCompany();
  const { services, heard } = company;
  const push = vi.spyOn(services.pwa.push, 'push').mockImplementation(async (targets) => targets.length);
  const data = { endpoint: 'https://push.example/1', keys: { p256dh: '', auth: '' } };
  vi.spyOn(services.pwa.push, 'ownTargets').mockResolvedValue([{ data, key: '', deviceId: 'phone' }]);
  const notices = heard('notify');
  return {
    ...company,
    rings: services.calls.rings,
    /** What phones were sent, and the ends of rings that pages heard of. */
    pushed: () => push.mock.calls.map(([, { ring, silent, clear }]) => (clear ? 'clear' : `ring ${ring} ${silent}`)),
    ends: () => notices.filter((notice) => notice.kind === 'call' && notice.call.until === 0).length,
    listed: heard('calls.live'),
  };
}

test('a ring that nobody answers ends everywhere, and its agent learns of it', async () => {
  const { rings, calls, chatId, mara, services, timers, takeWakes, pushed, ends, listed } = await ringingCompany();
  const { callId, until } = await rings.ring({
    whose: ownersWords,
    conversationId: chatId,
    agentId: mara,
    why: 'The "door"',
  });
  expect([pushed(), rings.current(chatId), rings.live()]).toMatchObject([
    ['ring true undefined'],
    { callId, state: 'ringing' },
    [{ agentName: 'Mara', why: 'The "door"', until }],
  ]);
  expect(services.host.notices).toMatchObject([{ title: 'Mara calls', tag: `call:${callId}` }]);

  await timers.pass(45 * secondMs);
  const { state, record } = calls.row(chatId, callId);
  expect([state, record.endedAt, ends(), pushed(), calls.rows.leftOpen()]).toEqual([
    'missed',
    until,
    1,
    ['ring true undefined', 'clear'],
    [],
  ]);
  expect(takeWakes(mara)).toMatchObject([
    { note: expect.stringContaining('Nobody picked up my call about "The \'door\'"') },
  ]);
  expect([listed.length, listed.at(-1)]).toEqual([2, { calls: [] }]);
  expect(() => rings.decline(callId, { name: 'the phone' })).toThrow('This call no longer rings.');
});

test('an agent that is taken away rings nobody any more, a partner neither, and whoever rang along hears of it', async () => {
  const { rings, services, mara, ben, chat, takeWakes } = await ringingCompany();
  const conversationId = chat([mara, ben]);
  const ann = addColleague(services, { name: 'Ann', role: 'ceo' }).id;
  const ring = (agentId: string, person?: string) =>
    rings.ring({ whose: ownersWords, conversationId, agentId, why: 'Lunch', person });
  const stateOf = ({ callId }: { callId: string }) => services.calls.log.row(conversationId, callId).state;
  const [anns, own] = [await ring(ben, ann), await ring(mara)];
  const bens = { whose: ownersWords, agentId: ben, why: 'Cake' };
  rings.joinRing(own.callId, bens);
  services.chats.setMembers(conversationId, { remove: [ben] }, 'human');
  expect([stateOf(anns), stateOf(own), rings.ringing()?.agents]).toEqual(['missed', 'ringing', [mara]]);

  services.chats.setMembers(conversationId, { add: [ben] }, 'human');
  rings.joinRing(own.callId, bens);
  takeWakes(ben);
  services.agents.archive(mara);
  expect([stateOf(own), rings.ringing()]).toEqual(['missed', undefined]);
  expect(takeWakes(ben)).toMatchObject([{ note: expect.stringContaining('as Mara is gone') }]);
});

test('two ring together, a third waits, and the one that is declined hears where', async () => {
  const { rings, chatId, mara, ben, ida, takeWakes, services } = await ringingCompany();
  const wanted = { whose: ownersWords, why: 'Lunch' };
  const { callId } = await rings.ring({ ...wanted, conversationId: chatId, agentId: mara });
  expect([rings.joinRing(callId, { ...wanted, agentId: ben }), rings.ringing()?.agents]).toEqual([true, [mara, ben]]);
  await ringPerson(services, { whose: ownersWords, ...asked, conversationId: chatId, agentId: ida });

  rings.decline(callId, { name: 'the phone' });
  await vi.waitFor(() => expect(rings.ringing()).toBeDefined());
  expect(takeWakes(mara)).toMatchObject([{ note: expect.stringMatching(/^The person declined .* on the phone\./) }]);
  expect([rings.ringing()?.agents, rings.joinRing(callId, { ...wanted, agentId: ida })]).toEqual([[ida], false]);
});

test('who rings along says what for: while it rings, once somebody answers, and again when nobody does', async () => {
  const { rings, calls, chatId, mara, ben, seat, services, timers, takeWakes } = await ringingCompany();
  services.chats.setMembers(chatId, { add: [ben] }, 'human');
  const ring = async () => {
    await ringPerson(services, { whose: ownersWords, ...asked, conversationId: chatId, agentId: mara });
    const bens = { whose: wordsFor(['app:post']), ...asked, why: 'The "roof"', say: 'It burns.' };
    await ringPerson(services, { ...bens, conversationId: chatId, agentId: ben });
    return rings.live()[0]!;
  };
  expect(await ring()).toMatchObject({ why: 'The van', also: ['Ben (The "roof")'] });
  await timers.pass(45 * secondMs);
  expect([
    takeWakes(mara, 'Nobody picked up my call about "The van"'),
    takeWakes(ben, `Nobody picked up my call about "The 'roof'"`),
  ]).toMatchObject([[{}], [{ wokenBy: wordsFor(['app:post']) }]]);

  const { callId } = await ring();
  calls.attach(chatId, callId, seat('pc'), { signal });
  rings.answered(chatId, callId);
  const said = services.chats.messages(chatId).slice(-2);
  expect(said).toMatchObject([
    { body: 'The van' },
    { authorId: ben, body: 'It burns.', meta: { behind: ['app:post'] } },
  ]);
});

test('what an agent has to say in its own chat is not told where a colleague reads it, too', async () => {
  const { rings, chat, mara, ben, ann, services } = await ringingCompany();
  const [own, group] = [chat([ben]), chat([mara, ben])];
  services.chats.setMembers(group, { add: [ann] }, 'human');
  await rings.ring({ whose: ownersWords, conversationId: group, agentId: mara, why: 'Lunch' });
  const ring = (conversationId: string) =>
    ringPerson(services, { ...asked, whose: ownersWords, agentId: ben, conversationId, why: 'Your blood test' });
  expect(await ring(own)).toMatchObject({ state: 'queued', note: expect.stringContaining('that others read') });
  expect(JSON.stringify(services.chats.messages(group))).not.toContain('blood');
  expect(await ring(group)).toMatchObject({ state: 'joined-ring' });
});

test('a partner, too, is rung once by two agents, and a third waits', async () => {
  const { rings, chatId, mara, ben, ida, services, timers } = await ringingCompany();
  const { id: ann } = addColleague(services, { name: 'Ann', role: 'ceo' });
  services.pcs.store.upsert(testDevice('desk', { personId: ann }));
  services.chats.setMembers(chatId, { add: [ben] }, 'human');
  const wanted = { whose: ownersWords, ...asked, conversationId: chatId, person: ann };
  const states = [];
  for (const agentId of [mara, ben, ida]) states.push((await ringPerson(services, { ...wanted, agentId })).state);
  expect(states).toEqual(['ringing', 'joined-ring', 'queued']);
  expect([rings.ringing(), rings.ringing(ann)?.agents]).toEqual([undefined, [mara, ben]]);
  await timers.pass(45 * secondMs);
  await vi.waitFor(() => expect(rings.ringing(ann)?.agents).toEqual([ida]));
});

test('after a decline or two missed rings an agent rings again in an hour, or once the person has written', async () => {
  const { rings, chatId, mara, ben, say, services, timers } = await ringingCompany();
  const wanted = { whose: ownersWords, ...asked, conversationId: chatId };
  const ring = async (agentId = mara) => (await ringPerson(services, { ...wanted, agentId })).state;
  const declined = async (agentId?: string) => {
    expect(await ring(agentId)).toBe('ringing');
    rings.decline(rings.ringing()?.callId ?? '', { name: 'the phone' });
  };
  for (let missed = 0; missed < 2; missed++) {
    expect(await ring()).toBe('ringing');
    await timers.pass(45 * secondMs);
  }
  expect(await ring()).toBe('refused');
  await declined(ben);
  expect(await ring(ben)).toBe('refused');

  say(chatId, 'I am back');
  await declined();
  expect(await ring()).toBe('refused');
  services.clock.advance(hourMs);
  expect(await ring()).toBe('ringing');
});

test('what the owner hears and declines says nothing of a partner, who is rung all the same', async () => {
  const { rings, chatId, mara, ben, services, timers } = await ringingCompany();
  const { id: ann } = addColleague(services, { name: 'Ann', role: 'ceo' });
  services.pcs.store.upsert(testDevice('desk', { personId: ann }));
  const wanted = { whose: ownersWords, ...asked, conversationId: chatId };
  const ring = async (person?: string) => (await ringPerson(services, { ...wanted, agentId: mara, person })).state;
  await ringPerson(services, { ...wanted, agentId: ben });
  expect(await ring(ann)).toBe('ringing');
  expect(await ring()).toBe('joined-ring');
  const phonesOf = vi.spyOn(services.pwa.push, 'ownTargets').mockClear();
  rings.decline(rings.ringing()?.callId ?? '', { name: 'the phone' });
  await timers.pass(45 * secondMs);
  // Each ring leaves the phones that it rang on.
  expect(phonesOf.mock.calls.flat()).toEqual(['human', ann]);
  expect(await ring(ann)).toBe('ringing');
  await timers.pass(45 * secondMs);
  expect(await ring(ann)).toBe('refused');
  services.chats.setMembers(chatId, { add: [ann] }, 'human');
  // From her phone.
  services.chats.send({ conversationId: chatId, authorId: ann, body: 'Back to work' });
  expect([await ring(ann), await ring()]).toEqual(['ringing', 'refused']);
});

test('an answered ring runs on as a call, and stops ringing', async () => {
  const { rings, calls, chatId, mara, seat, services, takeWakes, timers, told, ends } = await ringingCompany();
  const { callId } = await rings.ring({
    whose: ownersWords,
    conversationId: chatId,
    agentId: mara,
    why: 'Lunch',
    say: 'Hungry?',
  });
  calls.attach(chatId, callId, seat('phone'), { signal });
  expect(rings.answered(chatId, callId)).toMatchObject([{ say: 'Hungry?', by: mara }]);
  await timers.pass(60 * secondMs);

  expect([inCall(calls.row(chatId, callId).record), told, ends(), takeWakes(mara)]).toEqual([
    'phone',
    ['began'],
    1,
    [],
  ]);
  expect(rings.live()).toMatchObject([
    { state: 'running', device: 'the phone', move: true, last: { name: 'Mara', text: 'Hungry?' } },
  ]);
  expect(services.chats.messages(chatId).at(-1)).toMatchObject({ authorId: mara, body: 'Hungry?' });
  // Whoever opens the chat on another device finds the call there.
  expect(calls.start(chatId, seat('pc'), signal)).toBe(callId);
});

test('a ring that a kill cut short is over, its agent learns of it, and who waited behind it rings', async () => {
  const { rings, calls, chatId, chat, mara, ida, services, takeWakes } = await ringingCompany();
  const { callId } = await rings.ring({ whose: ownersWords, conversationId: chatId, agentId: mara, why: 'The door' });
  await ringPerson(services, { whose: ownersWords, ...asked, conversationId: chat([ida]), agentId: ida });
  services.calls.stop();
  expect(new Calls(services).reconcile()).toBe(1);
  expect(calls.row(chatId, callId).state).toBe('missed');
  expect(takeWakes(mara, 'Nobody picked up my call')).toHaveLength(1);
  expect(services.calls.rings.live()).toEqual([]);
  await vi.waitFor(() => expect(services.calls.rings.live()).toMatchObject([{ state: 'ringing', why: 'The van' }]));
});

test('what rang in vain while this PC was off is told once, when its records arrive, and no older history', async () => {
  const { home, laptop, meet } = await twoOpenPcs();
  const { timers } = callsOn(home);
  const mara = home.agents.create({ name: 'Mara', createdBy: 'human' }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: 'human' }).id;
  const ring = async (why: string) => {
    home.clock.advance(secondMs);
    await home.calls.rings.ring({ whose: ownersWords, conversationId, agentId: mara, why });
    await timers.pass(45 * secondMs);
  };
  await ring('Before the laptop came');
  laptop.clock.advance(home.clock.now() - laptop.clock.now() + 1);
  const late = callsOn(laptop);
  laptop.calls.reconcile();
  await meet();
  await late.timers.pass(2 * secondMs);
  expect(laptop.host.notices).toEqual([]);

  const pages: unknown[] = [];
  laptop.bus.on('notify', (notice) => pages.push(notice.kind === 'call' ? undefined : notice.tag));
  for (const why of ['The door', 'The van']) await ring(why);
  laptop.clock.advance(hourMs);
  await meet();
  await late.timers.pass(2 * secondMs);
  home.calls.log.addToSummary(home.calls.log.rows.byId(home.chats.messages(conversationId).at(-1)!.id)!.record.id, {});
  await meet();
  await late.timers.pass(2 * secondMs);
  expect(laptop.host.notices).toMatchObject([{ title: '2 missed calls', body: 'Mara' }]);
  expect(pages).toEqual(['missed-calls']);
});

test.each([
  ['rings where the person sits', 10, 'sound'],
  ['is only shown where nobody does', 3600, 'display'],
] as const)('on another PC than the one that rings, a call %s', async (_, idle, alert) => {
  const { home, laptop, meet } = await twoOpenPcs();
  callsOn(home);
  callsOn(laptop);
  laptop.host.idle = idle;
  const mara = home.agents.create({ name: 'Mara', createdBy: 'human' }).id;
  const conversationId = home.chats.create({ title: 'Launch', agentIds: [mara], createdBy: 'human' }).id;
  const devices = [home.pcs.self()?.id ?? ''];
  const ring = { whose: ownersWords, conversationId, agentId: mara, why: 'The door', devices, everyPhone: true };
  await home.calls.rings.ring(ring);
  await meet();
  await vi.waitFor(() => expect(laptop.calls.rings.live()).toMatchObject([{ state: 'ringing', alert }]));
  expect(laptop.host.notices).toHaveLength(alert === 'sound' ? 1 : 0);
});

test('a PC that wakes after its ring has ended rings no more', async () => {
  const { rings, chatId, mara, services, listed } = await ringingCompany();
  await rings.ring({ whose: ownersWords, conversationId: chatId, agentId: mara, why: 'The door' });
  services.clock.advance(hourMs);
  services.host.emitPower('resume');
  expect(listed.at(-1)).toEqual({ calls: [] });
});
