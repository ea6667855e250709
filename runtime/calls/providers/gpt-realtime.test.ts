import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { voiceMethods } from '../../../common/methods/voice.ts';
import type { VoiceEngineId } from '../../../common/records/voice-offer.ts';
import { speedFor, voiceTraits } from '../../models/voices/voice-offers.ts';
import type { MadeAnswers } from '../voices/spoken-answers.ts';
import type { VoiceConfig, VoiceEvents } from '../voices/voice-engine.ts';
import { geminiSetup } from './gemini-live.ts';
import { GptSession } from './gpt-realtime.ts';
import { keyDialect, planDialect } from './live/live-dialect.ts';

function session(more: Partial<VoiceConfig> = {}) {
  const events = new Proxy({} as VoiceEvents & JsonObject, {
    get: (target, name: string) => (target[name] ??= vi.fn()),
  });
  const answers: MadeAnswers = { begin() {}, sound() {}, words() {}, made() {}, close() {}, cut: (heardMs) => heardMs };
  const sent: JsonObject[] = [];
  const line = { send: (message: object) => void sent.push(message as JsonObject), close() {} };
  const voice = new GptSession(line, 'm', { instructions: 'I am Mara.', ...more }, events, answers);
  const setup = sent.splice(0);
  return {
    voice,
    events,
    setup,
    hear: (...types: string[]) => {
      for (const type of types) voice.handle({ type });
    },
    /** What it sent since the last look, without the texts. */
    sent: () => sent.splice(0).map(({ type }) => String(type).replace('conversation.', '')),
    last: () => sent.splice(0).at(-1),
  };
}

const speaks = 'input_audio_buffer.speech_started';
const stops = 'input_audio_buffer.speech_stopped';

test('many wishes for an answer become one, and it waits for the answer that runs', () => {
  const { voice, hear, sent } = session();
  const tell = () => voice.tell('Say this.');
  tell();
  tell();
  expect(sent()).toEqual(['item.create', 'response.create', 'item.create']);
  hear('response.created');
  tell();
  hear('response.done');
  expect(sent()).toEqual(['item.create', 'response.create']);
  hear('error');
  tell();
  expect(sent()).toEqual(['item.create', 'response.create']);
});

test('nothing is said into the words of the person', () => {
  const { voice, hear, sent } = session();
  hear('response.created', speaks);
  voice.tell('Say this.');
  hear('response.done');
  expect(sent()).toEqual(['item.create']);
  // The provider answers by itself now, and sees the line.
  hear(stops, 'response.created', 'response.done');
  expect(sent()).toEqual([]);

  voice.setQuiet(true);
  hear(speaks);
  voice.tell('And this.');
  expect(sent()).toEqual(['session.update', 'item.create']);
  hear(stops);
  expect(sent()).toEqual(['response.create']);
});

test('the provider learns where it was cut off, within what it has sent', () => {
  const { voice, hear, sent, last } = session();
  const sound = (id: string, bytes: number) =>
    voice.handle({ type: 'response.output_audio.delta', item_id: id, delta: Buffer.alloc(bytes).toString('base64') });
  hear('response.created');
  sound('a', 48_000);
  sound('a', 48_000);
  voice.interrupt(9000);
  expect(last()).toMatchObject({ item_id: 'a', audio_end_ms: 2000 });

  hear('response.done', 'response.created');
  sound('b', 48_000);
  hear(speaks);
  voice.interrupt(300.4);
  expect(sent()).toEqual(['item.truncate']);
});

test('whoever hangs up after two sentences has said both', async () => {
  const { voice } = session();
  const input = (type: string, item_id: string) => voice.handle({ type, item_id });
  for (const id of ['a', 'b']) for (const type of [speaks, stops]) input(type, id);
  const drained = vi.fn();
  const draining = voice.drain(2500)?.then(drained);
  const written = 'conversation.item.input_audio_transcription.completed';
  input(written, 'a');
  await new Promise(setImmediate);
  expect(drained).not.toHaveBeenCalled();
  input(written, 'b');
  await draining;
  expect(voice.drain(2500)).toBeUndefined();
});

test('an answer that was asked for and has not begun is called off', () => {
  const { voice, sent } = session();
  voice.tell('Say this.');
  voice.interrupt();
  expect(sent()).toEqual(['item.create', 'response.create', 'item.delete', 'response.cancel']);
});

test('a newer background takes the place of the one before', () => {
  const { voice, sent } = session();
  for (const text of ['At work.', 'Done.']) voice.inform(text, 'mara');
  expect(sent()).toEqual(['item.create', 'item.delete', 'item.create']);
});

/** What each voice is told of how to speak. */
const told: Record<VoiceEngineId, (config: VoiceConfig) => object> = {
  'codex-live': (config) => planDialect.body('', config),
  'gpt-live': (config) => keyDialect.body('', config),
  'gpt-realtime': (config) => session(config).setup,
  'gemini-live': (config) => geminiSetup('m', config),
  talker: () => Object.keys(voiceMethods['voice.speak'].fields),
};

test.each(Object.entries(told))('%s is told an agent’s speed if it heeds one', (engine, toldBy) => {
  const id = engine as VoiceEngineId;
  const withSpeed = JSON.stringify(toldBy({ instructions: '', speed: 1.23 }));
  expect(/speed|1\.23/.test(withSpeed)).toBe(voiceTraits[id].speeds !== 'none');
  expect([2, 0.1, undefined].map((speed) => speedFor(id, speed))).toEqual(
    voiceTraits[id].speeds === 'none'
      ? [undefined, undefined, undefined]
      : [...voiceTraits[id].speeds.toReversed(), undefined],
  );
});

test('a quiet voice answers what was asked before somebody found that it should', () => {
  const { voice, hear, sent } = session();
  voice.setQuiet(true);
  hear(speaks, stops);
  expect(sent()).toEqual(['session.update']);
  voice.setQuiet(false);
  expect(sent()).toEqual(['session.update', 'response.create']);
  hear('response.created', 'response.done');
  voice.setQuiet(true);
  voice.setQuiet(false);
  expect(sent()).toEqual(['session.update', 'session.update']);
});
