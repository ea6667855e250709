import { expect, test, vi } from 'vitest';
import { callMovedReason } from '../../../common/calls/call-constants.ts';
import { callCostUsd } from '../../../common/calls/call-cost.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Mind } from '../../../fakes/live-voice/live-voice.ts';
import { speakTones } from '../../../fakes/live-voice/tone-speech.ts';
import { keySecretId } from '../../models/accounts/keys/key-secrets.ts';
import { beginWork } from '../../start/begin-work.ts';
import type { NetworkParts } from '../../start/build-network.ts';
import { voicedCompany } from './voiced-call.test-support.ts';

const endless = 'This answer goes on and on. '.repeat(100);
const freeVoice = 'The live voice ended – using the free voice.';

for (const [provider, costUsd] of [
  ['openai', 0.1],
  ['google', 0.02],
] as const) {
  test(`${provider}: a call is spoken, its voice brings an agent in, and the chat has what was heard`, async () => {
    const reply = (words: string) =>
      words === 'Get Ben.'
        ? { call: 'bring_in', args: { agent: 'Ben' } }
        : words.includes('is in the call')
          ? 'Ben is here.'
          : endless;
    const { socketVoice, talk, live, services, ben, lines, record } = await voicedCompany({ reply });
    await socketVoice(provider);
    const pc = await talk('pc');
    pc.say('Get Ben.');
    await vi.waitFor(() => expect(pc.told).toContain('done'), 4000);
    expect(pc.heard()).toBe('Ben is here.');
    expect(JSON.stringify(live.callers[0]?.messages[0])).toContain('"bring_in"');
    const call = services.calls.live.hub.need(pc.callId);
    expect(call.agent(ben)).toMatchObject({ role: 'in' });

    pc.say('Go on.');
    await vi.waitFor(() => expect(pc.told.filter((event) => event === 'speaking')).toHaveLength(2), 4000);
    await vi.waitFor(() => expect(pc.heard()).toContain('This answer goes on and'));
    services.calls.sessions.interrupt(pc.sessionId, 'pc', 440);
    services.clock.advance(minuteMs);
    services.calls.sessions.close(pc.sessionId, 'pc');
    await vi.waitFor(() => expect(pc.closed).toBe('Realtime voice ended.'));
    const said = ['Get Ben.', 'Ben is here.', 'Go on.', 'This answer goes on and…'];
    expect([lines(), record(pc.callId).lines.map(({ text }) => text)]).toEqual([said, said]);
    expect(record(pc.callId).summary).toMatchObject({ in: ['Mara', 'Ben'] });
    expect(callCostUsd(record(pc.callId))).toBe(costUsd);
  });
}

test.each(['openai', 'google'] as const)(
  '%s: what is said right before hanging up belongs to the call',
  async (provider) => {
    let write = () => {};
    const writing = new Promise<void>((resolve) => (write = resolve));
    const hear = vi.fn(() => writing.then(() => 'Order paper, too.'));
    const { services, socketVoice, talk, lines, record } = await voicedCompany({ hear });
    await socketVoice(provider);
    const pc = await talk('pc');
    pc.say('Order paper, too.');
    await vi.waitFor(() => expect(hear).toHaveBeenCalled());
    services.calls.sessions.close(pc.sessionId, 'pc');
    expect(services.calls.rings.live()).toEqual([]);
    const next = await talk('pc');
    expect([next.callId === pc.callId, pc.closed]).toEqual([false, undefined]);
    write();
    await vi.waitFor(() => expect(pc.closed).toBe('Realtime voice ended.'));
    expect([lines(), record(pc.callId).lines.map(({ text }) => text)]).toEqual([
      ['Order paper, too.'],
      ['Order paper, too.'],
    ]);
  },
);

test('a voice in a call falls silent with its deleted key, and the free one goes on', async () => {
  const { services, socketVoice, talk, lines, live } = await voicedCompany({ reply: () => endless });
  await socketVoice('openai');
  const pc = await talk('pc');
  const [account] = services.accounts.list().filter(({ auth }) => auth === 'api_key');
  services.secrets.remove(keySecretId(account!.secretId!));
  await vi.waitFor(() => expect(pc.closed).toBe(freeVoice));
  await vi.waitFor(() => expect(live.callers[0]?.socket.readyState).toBe(3));
  expect(lines()).toEqual([freeVoice]);
});

test.each(['openai', 'google'] as const)(
  '%s: a colleague at her own PC talks over the agents, stops them, and is answered once',
  async (provider) => {
    const reply = (words: string) =>
      words.includes('offer is out') ? 'The offer is out. '.repeat(20) : endless.slice(0, 560);
    const { services, socketVoice, talk, say, ben, mara, ann, chatId, record, live } = await voicedCompany({ reply });
    await socketVoice(provider);
    services.chats.setMembers(chatId, { add: [ann] }, 'human');
    const pc = await talk('pc');
    const { hub } = services.calls.live;
    const call = hub.need(pc.callId);
    hub.setRole(call, { agentId: ben, role: 'in', by: 'person' });
    const meta = { call: { id: pc.callId, participant: 'device:pc', name: "Ann's PC", relay: true } } as const;
    const texts = () => record(pc.callId).lines.map(({ name, text }) => `${name}: ${text}`);
    const annSays = async (body: string, over?: { playedMs: number }) => {
      // The window that has the voice hears of her before her words are there.
      if (over) {
        services.calls.sessions.interrupt(pc.sessionId, 'pc', over.playedMs);
        await vi.waitFor(() => expect(texts().at(-1)).toMatch(/…$/));
      }
      say(chatId, body, { authorId: ann, silent: true, meta });
    };
    const saidTo = (agentId: string) =>
      services.wakes.list(agentId).filter(({ coalesceKey, reason }) => reason === 'message' && coalesceKey);

    pc.say('Go on.');
    await vi.waitFor(() => expect(pc.heard()).toContain('This answer goes on and'), 4000);
    const work = { agentId: mara, runId: 'run_1', conversationId: chatId };
    const atWork = vi.spyOn(services.turns, 'activity').mockReturnValue([work] as never);
    await annSays('Stop!', { playedMs: 440 });
    expect(call.state.stop?.agents).toEqual([mara]);
    atWork.mockReturnValue([]);
    await annSays('Go on.');
    expect([call.state.stop, saidTo(mara)]).toEqual([undefined, []]);

    say(chatId, 'Tell them the offer is out.', { authorId: ben });
    await vi.waitFor(() => expect(pc.heard()).toContain('The offer is out.'), 8000);
    await annSays('Who pays?', { playedMs: 300 });
    expect(saidTo(mara)).toHaveLength(1);
    services.clock.advance(minuteMs);
    live.callers[0]?.socket.terminate();
    await vi.waitFor(() => expect(pc.closed).toBeDefined());
    expect(texts()).toEqual([
      'You: Go on.',
      'Mara: This answer goes on and…',
      'Ann: Stop!',
      'Ann: Go on.',
      'Ben: The offer is out. …',
      'Ann: Who pays?',
      `Tamsel: ${freeVoice}`,
    ]);
    expect(services.spend.list()).toHaveLength(1);
  },
);

test.each<[string, (company: Company, pc: Device) => unknown, { goesOn?: true; notes?: string[] }]>([
  ['its device hangs up', ({ services }, pc) => services.calls.sessions.close(pc.sessionId, 'pc'), {}],
  [
    'its page is closed',
    ({ timers }, { link }) => {
      link.close();
      return timers.pass(10 * secondMs);
    },
    {},
  ],
  ["its device's lid is closed", ({ timers }) => timers.pass(20 * secondMs), { goesOn: true }],
  ['this PC goes to sleep', ({ services }) => services.host.emitPower('suspend'), {}],
  [
    'this PC is removed from the company',
    async ({ services }) => {
      const part = { start() {}, stop() {} };
      await beginWork(services, { devices: part, bridges: part, stopped: part } as unknown as NetworkParts);
      await services.workStop.remove();
    },
    {},
  ],
  ['the runtime stops', ({ services }) => services.calls.stop(), {}],
  ['the provider hangs up', ({ live }) => live.callers[0]?.socket.close(1000), { goesOn: true, notes: [freeVoice] }],
  ['the line breaks', ({ live }) => live.callers[0]?.socket.terminate(), { goesOn: true, notes: [freeVoice] }],
  [
    'paid use is switched off',
    ({ services }) => services.settings.update({ routing: { allowPaidFallback: false } }),
    { goesOn: true, notes: ['The live voice ended: Paid use was switched off – using the free voice.'] },
  ],
  [
    'its account is removed',
    ({ services }) =>
      services.accounts.remove(services.accounts.list().find(({ provider }) => provider === 'openai')!.id),
    { goesOn: true, notes: ['The live voice ended: Its account was switched off – using the free voice.'] },
  ],
  [
    'such voices are switched off',
    ({ services }) => services.settings.update({ voice: { realtime: 'off' } }),
    { goesOn: true, notes: ['The live voice ended: Realtime voice was switched off – using the free voice.'] },
  ],
])('when %s, a paid voice ends and is booked once', async (_, end, { goesOn = false, notes = [] }) => {
  const company = await voicedCompany();
  const { services, live, socketVoice, talk, lines, record } = company;
  await socketVoice('openai');
  const pc = await talk('pc');
  services.clock.advance(minuteMs);
  await end(company, pc);
  await vi.waitFor(() => expect([live.callers[0]?.socket.readyState, pc.closed]).toEqual([3, expect.any(String)]));
  expect(services.spend.list()).toHaveLength(1);
  expect(lines()).toEqual(notes);
  expect(record(pc.callId).lines.map(({ name }) => name)).toEqual(notes.map(() => 'Tamsel'));
  expect(services.calls.voices.main(pc.callId)?.transport).toBe(goesOn ? 'device-speech' : undefined);
  expect(services.calls.talker.in(pc.callId) !== undefined).toBe(goesOn);
});

test('a device whose call was taken over at another PC is told so, or it would go on talking there', async () => {
  const { services, socketVoice, talk } = await voicedCompany();
  await socketVoice('openai');
  const pc = await talk('pc');
  services.calls.log.write(pc.callId, (record) => ({ ...record, pc: 'dev_laptop' }));
  await vi.waitFor(() => expect(pc.closed).toBe(callMovedReason));
});

test('the hour of a call on a paid voice runs on while other PCs hold it', async () => {
  const { services, socketVoice, talk, timers, lines } = await voicedCompany();
  await socketVoice('openai');
  const first = await talk('pc');
  const { callId } = first;
  services.clock.advance(hourMs - 5 * secondMs);
  services.calls.log.write(callId, (one) => ({ ...one, pc: 'dev_laptop' }));
  await vi.waitFor(() => expect(first.closed).toBeDefined());
  await talk('pc', { callId, move: true });
  await timers.pass(5 * secondMs);
  expect(lines().at(-1)).toMatch(/^A call on a paid voice ends after 60 minutes/);
});

test("what the main voice says for another agent stands in the call and its chat as that agent's", async () => {
  const reply = (words: string) => (words.includes('the offer is out') ? 'The offer is out.' : undefined);
  const { services, socketVoice, talk, say, ben, chatId, record } = await voicedCompany({ reply });
  await socketVoice('openai');
  const { callId } = await talk('pc');
  const { hub } = services.calls.live;
  hub.setRole(hub.need(callId), { agentId: ben, role: 'in', by: 'person' });
  say(chatId, 'Tell them the offer is out.', { authorId: ben });
  const spoken = () => services.chats.messages(chatId).find(({ body }) => body === 'The offer is out.');
  await vi.waitFor(() => expect(spoken()?.authorId).toBe(ben), 4000);
  expect(record(callId).lines.at(-1)).toMatchObject({ from: `agent:${ben}`, text: 'The offer is out.' });
});

test('an answer that is long in the making is not taken for what another agent had to say meanwhile', async () => {
  let isThought = () => {};
  const thought = new Promise<void>((resolve) => (isThought = resolve));
  const mind: Partial<Mind> = {
    reply: (words) => (words.includes('the offer is out') ? 'The offer is out.' : 'I think so.'),
    speak: async (text, sampleRate) => {
      if (text === 'I think so.') await thought;
      return speakTones(text, sampleRate);
    },
  };
  const { services, socketVoice, talk, say, mara, ben, chatId, lines, timers } = await voicedCompany(mind);
  await socketVoice('openai');
  const pc = await talk('pc');
  const { hub } = services.calls.live;
  hub.setRole(hub.need(pc.callId), { agentId: ben, role: 'in', by: 'person' });
  pc.say('Is it late?');
  await vi.waitFor(() => expect(lines()).toContain('Is it late?'), 4000);
  say(chatId, 'Tell them the offer is out.', { authorId: ben });
  await timers.pass(3 * secondMs);
  isThought();
  const spoken = () => services.chats.messages(chatId).flatMap((line) => (line.meta.call?.spoken ? line : []));
  await vi.waitFor(() => expect(spoken()).toHaveLength(2), 4000);
  expect(spoken().map(({ authorId, body }) => [authorId, body])).toEqual([
    [mara, 'I think so.'],
    [ben, 'The offer is out.'],
  ]);
});

test('a voice that hands over work which cannot begin says why, and knows that the agent has it', async () => {
  const answers: string[] = [];
  const reply = (words: string) => {
    answers.push(words);
    if (words === 'Book a table.') return { call: 'hand_over', args: { request: 'a table' } };
    return words.includes('is paused') ? 'Mara is paused.' : 'I am on it.';
  };
  const { services, socketVoice, talk, mara } = await voicedCompany({ reply });
  await socketVoice('openai');
  services.agents.update(mara, { status: 'paused' });
  const pc = await talk('pc');
  pc.say('Book a table.');
  await vi.waitFor(() => expect(pc.told).toContain('done'), 4000);
  expect([pc.heard(), services.wakes.list(mara).length]).toEqual(['Mara is paused.', 1]);
  expect(answers.at(-1)).toContain('"ok":true');
});

test('a device that still asks for a paid voice gets none once they are switched off', async () => {
  const { services, socketVoice, talk, live } = await voicedCompany();
  await socketVoice('openai');
  services.settings.update({ voice: { realtime: 'off' } });
  await expect(talk('pc')).rejects.toThrow('Realtime voice is off.');
  expect(live.callers).toEqual([]);
});

type Company = Awaited<ReturnType<typeof voicedCompany>>;
type Device = Awaited<ReturnType<Company['talk']>>;
