import { expect, test, vi } from 'vitest';
import { secondMs } from '../../../common/time/durations.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { Calls } from '../calls.ts';
import { callingCompany, connection, inCall } from '../log/calls.test-support.ts';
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
  const { callId, until, online } = await rings.ring({
    whose: ownersWords,
    conversationId: chatId,
    agentId: mara,
    why: 'The "door"',
  });
  expect([online, rings.current(chatId), rings.live()]).toMatchObject([
    { pcs: 1, phones: 1 },
    { callId, state: 'ringing' },
    [{ agentName: 'Mara', why: 'The "door"', until }],
  ]);
  expect(services.host.notices).toMatchObject([{ title: 'Mara calls', tag: `call:${callId}` }]);

  await timers.pass(45 * secondMs);
  const { state, record } = calls.row(chatId, callId);
  expect([state, record.endedAt, ends(), pushed(), calls.rows.leftOpen()]).toEqual([
    ...['missed', until, 1],
    ['ring true undefined', 'clear'],
    [],
  ]);
  expect(takeWakes(mara)).toMatchObject([
    { note: expect.stringContaining('Nobody picked up my call about "The \'door\'"') },
  ]);
  expect([listed.length, listed.at(-1)]).toEqual([2, { calls: [] }]);
  expect(() => rings.decline(callId, { name: 'the phone' })).toThrow('This call no longer rings.');
});

test('two ring together, a third waits, and the one that is declined hears where', async () => {
  const { rings, chatId, mara, ben, ida, takeWakes, services } = await ringingCompany();
  const { callId } = await rings.ring({ whose: ownersWords, conversationId: chatId, agentId: mara, why: 'Lunch' });
  expect([rings.joinRing(callId, ben), rings.ringing()?.agents]).toEqual([true, [mara, ben]]);
  await ringPerson(services, { whose: ownersWords, ...asked, conversationId: chatId, agentId: ida });

  rings.decline(callId, { name: 'the phone' });
  await vi.waitFor(() => expect(rings.ringing()).toBeDefined());
  expect(takeWakes(mara)).toMatchObject([{ note: expect.stringMatching(/^The person declined .* on the phone\./) }]);
  expect([rings.ringing()?.agents, rings.joinRing(callId, ida)]).toEqual([[ida], false]);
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
  expect(rings.answered(chatId, callId)).toEqual({ say: 'Hungry?', by: mara });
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
