import { expect, onTestFinished, test, vi } from 'vitest';
import { systemClock } from '../../../common/time/clock.ts';
import { LiveVoice, type Mind } from '../../../fakes/live-voice/live-voice.ts';
import { hearTones, speakTones } from '../../../fakes/live-voice/tone-speech.ts';
import { emptyMachine } from '../../../tests/support/empty-machine.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import type { SpendLedger } from '../../models/spend/spend-ledger.ts';
import { socketOffer } from '../../models/voices/voice-candidates.ts';
import type { Calls } from '../calls.ts';
import { geminiLive } from '../providers/gemini-live.ts';
import { gptRealtime } from '../providers/gpt-realtime.ts';
import type { VoiceEngine, VoiceEvents } from './voice-engine.ts';
import { billedVoice } from './voice-engine-for.ts';

type Told = [keyof VoiceEvents, ...unknown[]];

const pieceBytes = 1920;

/** A voice of the provider, opened on a stand-in. `told` holds its events but for signs of life. */
async function openVoice(provider: 'openai' | 'google', mind: Partial<Mind> = {}) {
  const booked: unknown[] = [];
  const services = {
    clock: systemClock,
    log: memoryLog(),
    outside: emptyMachine(tempFolder()),
    spend: { record: (entry: unknown) => void booked.push(entry) } as unknown as SpendLedger,
    calls: { log: { addToShare() {} } } as unknown as Calls,
  };
  const live = await LiveVoice.start(mind);
  onTestFinished(() => live.close());
  const engine = provider === 'google' ? 'gemini-live' : 'gpt-realtime';
  const candidate = socketOffer({ account: anAccount({ provider }), engine, model: 'live-1' });
  const told: Told[] = [];
  const heard: Uint8Array[] = [];
  const tell =
    <Name extends keyof VoiceEvents>(name: Name) =>
    (...facts: unknown[]) =>
      void told.push([name, ...facts]);
  const events = {
    ...Object.fromEntries(
      [
        'heard',
        'speechStarted',
        'speechStopped',
        'answerStarted',
        'answerDone',
        'said',
        'delegated',
        'error',
        'closed',
      ].map((name) => [name, tell(name as keyof VoiceEvents)]),
    ),
    heardPartial() {},
    answerDelta() {},
    usage() {},
  } as unknown as VoiceEvents;
  const play = (pcm: Uint8Array) => void heard.push(pcm);
  const access = { services, key: 'made-up', baseUrl: `${live.baseUrl}/v1`, model: 'live-1', play };
  const voice: VoiceEngine = async (config, tellOf, _, signal) => ({
    session: await (provider === 'google' ? geminiLive : gptRealtime)(access, config, tellOf, signal),
  });
  const open = billedVoice(services, voice, { callId: 'c', agentId: '1', candidate });
  const { session } = await open({ instructions: 'I am Mara.' }, events);
  return {
    booked,
    live,
    session,
    told,
    names: () => told.map(([name]) => name),
    of: (name: keyof VoiceEvents) => told.filter((one) => one[0] === name).map(([, ...facts]) => facts),
    heardSound: () => hearTones(Buffer.concat(heard), 24_000),
    /** In pieces of 40 ms, faster than anybody speaks, and then silence. */
    say(text: string) {
      const sound = Buffer.concat([speakTones(text, 24_000), new Uint8Array(48 * 1000)]);
      for (let at = 0; at < sound.length; at += pieceBytes) session.sendAudio?.(sound.subarray(at, at + pieceBytes));
    },
  };
}

/** So long that it is far from over when a busy machine takes note of its beginning. */
const long = 'This answer goes on and on, because the one who gives it likes to talk at length. '.repeat(20);

for (const provider of ['openai', 'google'] as const) {
  test(`${provider}: a spoken sentence is heard, and its answer is told of as it is spoken`, async () => {
    const { say, told, heardSound, names, of } = await openVoice(provider, { reply: () => 'At nine.' });
    say('When do we meet?');
    await vi.waitFor(() => expect(names()).toContain('answerStarted'));
    expect(names()).not.toContain('said');
    await vi.waitFor(() => expect(names()).toContain('answerDone'), 3000);
    expect(of('heard')).toEqual([['When do we meet?']]);
    expect(told.slice(-2)).toEqual([['said', 'At nine.', {}], ['answerDone']]);
    expect(of('speechStarted')).toHaveLength(1);
    expect(heardSound()).toBe('At nine.');
  });

  test(`${provider}: who talks over an answer finds in the record only what they heard`, async () => {
    const { say, session, names, of } = await openVoice(provider, { reply: () => long });
    say('Tell me.');
    await vi.waitFor(() => expect(names()).toContain('answerStarted'));
    session.interrupt(400);
    await vi.waitFor(() => expect(of('said')).toHaveLength(1));
    const [[text, facts]] = of('said') as [[string, { heardChars?: number }]];
    const heard = text.slice(0, facts.heardChars);
    // How much that is depends on the machine.
    expect(long.startsWith(heard) && heard.length < long.length / 2, heard).toBe(true);
    expect(of('answerDone')).toHaveLength(1);
  });

  test(`${provider}: a request that needs work goes to the agent, and the voice hears that it did`, async () => {
    const reply = (words: string) =>
      words === 'Book a table.' ? { call: 'hand_over', args: { request: ' a table ' } } : `Result ${words}`;
    const { say, of } = await openVoice(provider, { reply });
    say('Book a table.');
    await vi.waitFor(() => expect(of('said')).toEqual([['Result {"ok":true}', {}]]), 3000);
    expect(of('delegated')).toEqual([['a table', 'now']]);
  });

  test(`${provider}: what it was told and has not said when it is stopped, it never says`, async () => {
    const { session, names, of } = await openVoice(provider, { reply: (words) => words.split('\n').at(-1) });
    session.tell(long);
    await vi.waitFor(() => expect(names()).toContain('answerStarted'));
    session.tell('Second.');
    session.interrupt();
    await new Promise((done) => setTimeout(done, 300));
    expect([of('answerStarted').length, JSON.stringify(of('said'))]).toEqual([
      1,
      expect.not.stringContaining('Second'),
    ]);
  });

  test(`${provider}: a socket that ends tells so once`, async () => {
    const { session, live, of, booked } = await openVoice(provider);
    live.callers[0]?.socket.terminate();
    await vi.waitFor(() => expect(of('closed')).toEqual([['The realtime connection closed.']]));
    session.close();
    session.tell('Anybody there?');
    expect([of('closed').length, of('error'), booked.length]).toEqual([1, [], 1]);
  });
}
