import { expect, onTestFinished, test, vi } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { LiveVoice } from '../../../fakes/live-voice/live-voice.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { voiceCandidates } from '../../models/voices/voice-candidates.ts';
import type { VoiceEvents } from './voice-engine.ts';
import { voiceEngineFor } from './voice-engine-for.ts';

const leg = { key: 'pc', name: 'PC', source: 'person-mic', cut() {} } as const;
const place = { chatId: '1', callId: 'c', key: '', agentId: '1.1', leg };

test.each([
  ['openai', 'gpt-realtime', 0.1, { session: { audio: { output: { voice: 'ballad' } } } }],
  ['google', 'gemini-live', 0.02, undefined],
] as const)('%s: an offered voice opens with the key of its account, and is booked to its agent', async (...row) => {
  const [provider, engine, price, setup] = row;
  const live = await LiveVoice.start();
  onTestFinished(() => live.close());
  const services = await testServices();
  const added = await services.accounts.add({ provider, baseUrl: `${live.baseUrl}/v1`, apiKey: 'made-up-key' });
  services.accounts.save({ ...added, provider, state: 'ok' });
  services.settings.update({ voice: { realtime: 'auto', engine }, routing: { allowPaidFallback: true } });
  const [candidate] = voiceCandidates(services, []);
  const share = vi.spyOn(services.calls.log, 'addToShare');
  const events = new Proxy({} as VoiceEvents, { get: () => () => {} });
  const open = voiceEngineFor(services, { ...place, candidate: candidate! });
  const { session } = await open({ voice: 'Puck', instructions: 'I am Mara.' }, events);
  services.clock.advance(minuteMs);
  session.close();

  const { headers, messages } = live.callers[0]!;
  expect(headers.authorization ?? headers['x-goog-api-key']).toMatch(/made-up-key$/);
  if (setup) await vi.waitFor(() => expect(messages[0]).toMatchObject(setup));
  expect(services.spend.list()).toMatchObject([{ agentId: '1.1', amount: price, currency: 'USD' }]);
  expect(share.mock.calls).toEqual([['c', { costUsd: price }]]);
});

test('a voice that nobody can carry refuses in words for the person', async () => {
  const services = await testServices();
  const refusals = voiceCandidates(services, []).map((candidate) => {
    try {
      voiceEngineFor(services, { ...place, candidate });
      return candidate.offer.id;
    } catch (error) {
      return (error as Error).message;
    }
  });
  const nobody = 'No account serves this voice.';
  expect(refusals).toEqual([nobody, nobody, nobody, nobody, 'talker']);
});
