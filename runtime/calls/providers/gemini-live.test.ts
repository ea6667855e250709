import { expect, test, vi } from 'vitest';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { speakTones } from '../../../fakes/live-voice/tone-speech.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import type { MadeAnswers } from '../voices/spoken-answers.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';
import { GeminiSession, PcmResampler } from './gemini-live.ts';

function session() {
  useFakeTimers();
  const spies = <Kind>() =>
    new Proxy({} as Kind & JsonObject, {
      get: (target: JsonObject, name: string) => (target[name] ??= vi.fn()),
    }) as Kind;
  const [events, answers] = [spies<VoiceEvents>(), spies<MadeAnswers>()];
  const sent: JsonObject[] = [];
  const line = { send: (message: object) => void sent.push(message as JsonObject), close() {} };
  const voice = new GeminiSession(line, events, answers);
  return {
    voice,
    events,
    answers,
    tell: (text: string) => voice.tell(text),
    sound: (data = 'AAAA') => voice.handle({ serverContent: { modelTurn: { parts: [{ inlineData: { data } }] } } }),
    turnComplete: () => voice.handle({ serverContent: { turnComplete: true } }),
    /** The texts it put into the conversation since the last look; "!" asks for an answer. */
    texts: () =>
      sent.splice(0).flatMap(({ clientContent }) => {
        const { turns, turnComplete } = asObject(clientContent);
        return asObjects(turns).map(({ parts }) => {
          const text = asText(asObjects(parts)[0]?.text);
          return `${/^\[Chat note.*\n"(.*)"$/.exec(text)?.[1] ?? text}${turnComplete ? '!' : ''}`;
        });
      }),
  };
}

test('texts wait while the voice answers or is about to, and only the newest of a kind is left', () => {
  const { voice, tell, sound, turnComplete, texts } = session();
  tell('First.');
  tell('Second.');
  voice.redirect('Old rules.');
  expect(texts()).toEqual(['First.!']);
  sound();
  voice.setQuiet(true);
  voice.redirect(`New rules.${' And more.'.repeat(500)}`);
  turnComplete();
  const [second, quiet, rules] = texts();
  expect([second, quiet]).toEqual(['Second.!', expect.stringMatching(/^\[From now on\] Speak only when addressed/)]);
  expect(rules).toMatch(/replace my earlier ones\]\nNew rules\.(?: And more\.){500}\n\nSpeak only when addressed/);
});

test('a cough starts and ends, and then the voice says what it was told', () => {
  const { voice, events, tell, texts } = session();
  for (let at = 0; at < 3; at++) voice.sendAudio(speakTones('cc', 24_000));
  expect([events.speechStarted, events.speechStopped].map((told) => vi.mocked(told).mock.calls.length)).toEqual([1, 0]);
  tell('Say this.');
  vi.advanceTimersByTime(800);
  expect([vi.mocked(events.speechStopped).mock.calls.length, texts()]).toEqual([1, []]);
  vi.advanceTimersByTime(3000);
  expect(texts()).toEqual(['Say this.!']);
  voice.ended();
  expect(vi.getTimerCount()).toBe(0);
});

test('what was asked for before a stop is not heard, the next answer is', () => {
  const { voice, answers, tell, sound, turnComplete, texts } = session();
  tell('Say this.');
  voice.interrupt();
  sound();
  turnComplete();
  expect(answers.sound).not.toHaveBeenCalled();
  sound();
  expect(answers.sound).toHaveBeenCalledTimes(1);
  tell('And this.');
  voice.interrupt();
  turnComplete();
  expect(texts()).toEqual(['Say this.!']);
});

test('what somebody says last before they hang up is not lost', () => {
  const { voice, events } = session();
  voice.handle({ serverContent: { inputTranscription: { text: 'Bye, and send it today.' } } });
  voice.ended();
  expect(events.heard).toHaveBeenCalledExactlyOnceWith('Bye, and send it today.');
});

test('who speaks over an answer and hangs up is heard to their last word', async () => {
  const { voice, events, sound } = session();
  const hears = (text: string) => voice.handle({ serverContent: { inputTranscription: { text } } });
  sound();
  hears('Wait, ');
  const drained = vi.fn();
  void voice.drain(2500)?.then(drained);
  sound();
  voice.handle({ serverContent: { interrupted: true } });
  voice.handle({ usageMetadata: {} });
  hears('order paper.');
  await vi.advanceTimersByTimeAsync(0);
  expect(drained).not.toHaveBeenCalled();
  sound();
  await vi.advanceTimersByTimeAsync(0);
  expect(drained).toHaveBeenCalled();
  voice.ended();
  expect(events.heard).toHaveBeenCalledExactlyOnceWith('Wait, order paper.');
});

test('function results go back together', async () => {
  const { voice, events } = session();
  const send = vi.spyOn((voice as unknown as { line: { send(message: object): void } }).line, 'send');
  vi.mocked(events.toolCall)?.mockRejectedValue(new Error('no'));
  const functionCalls = [
    { id: '1', name: 'pass_on', args: {} },
    { name: 'hand_over', args: { request: 'without an id' } },
    { id: '2', name: 'hand_over', args: { request: 'x'.repeat(1500) } },
  ];
  voice.handle({ toolCall: { functionCalls } });
  await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(1));
  expect(send.mock.calls[0]?.[0]).toEqual({
    toolResponse: {
      functionResponses: [
        { id: '2', name: 'hand_over', response: { ok: true } },
        { id: '1', name: 'pass_on', response: { output: 'The tool failed.' } },
      ],
    },
  });
  expect(events.delegated).toHaveBeenCalledExactlyOnceWith('x'.repeat(1500), 'now');
});

test('sound goes to 16 kHz without a gap between its pieces', () => {
  const resampler = new PcmResampler();
  const push = (samples: number[], odd = 0) => {
    const bytes = Buffer.concat([Buffer.from(Int16Array.from(samples).buffer), Buffer.alloc(odd)]);
    return [...new Int16Array(resampler.push(bytes).buffer)];
  };
  const loud = (count: number) => new Array<number>(count).fill(32_767);
  expect([push(loud(5), 1), push(loud(1)), push([])]).toEqual([[24_575, 32_767], [32_767, 32_767], []]);
});
