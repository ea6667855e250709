import { expect, test } from 'vitest';
import type { VoiceCandidate } from '../../../common/records/voice-offer.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { HeldVoice } from './held-voice.ts';
import type { VoiceSession } from './voice-engine.ts';

test('a connection hears each thing once, and a new one all that still holds', async () => {
  const candidate = { offer: { id: 'gpt-live' } } as VoiceCandidate;
  const leg = { key: 'pc', name: 'PC', source: 'person-mic', cut() {} } as const;
  const place = { chatId: '1', callId: 'c', key: '', agentId: '1.1' };
  const nothing = { dropped() {}, mute() {}, closed() {} };
  const config = { instructions: 'I am Mara.' };
  const voice = new HeldVoice({ ...place, leg, candidate, config }, { ...nothing, log: memoryLog() });
  const told: unknown[][] = [];
  const session = new Proxy({} as VoiceSession, {
    get: (_, name: string) => (name === 'then' ? undefined : (...given: unknown[]) => void told.push([name, ...given])),
  });
  const connect = () => voice.connect(async () => ({ session }));
  await connect();
  for (const rules of ['I am Mara.', 'I am Ben.', 'I am Ben.']) voice.redirect(rules);
  for (const quiet of [false, true, true]) voice.setQuiet(quiet);
  for (const text of ['At work.', 'At work. ', ' ', 'Done.']) voice.inform(text, 'status:mara');
  expect(told.splice(0)).toEqual([
    ['redirect', 'I am Ben.'],
    ['setQuiet', true],
    ['inform', 'At work.', 'status:mara'],
    ['inform', 'Done.', 'status:mara'],
  ]);
  voice.tell('Dinner is ready.');
  await connect();
  expect(told).toEqual([
    ['tell', 'Dinner is ready.'],
    ['close'],
    ['redirect', 'I am Ben.'],
    ['setQuiet', true],
    ['inform', 'Done.', 'status:mara'],
    ['tell', 'Dinner is ready.'],
  ]);
});
