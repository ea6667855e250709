import { expect, test } from 'vitest';
import { closestEffort } from './effort-levels.ts';
import { modelFamily } from './model-family.ts';
import type { ModelUse } from './model-uses.ts';
import { routingForUse } from './routing-for-use.ts';
import { speechModelOffers } from './speech-model-offers.ts';

test.each([
  ['claude-sonnet-4-5-20250929', 'claude-sonnet', [4, 5]],
  ['gpt-4o-mini-2024-07-18', 'gpt-o-mini', [4]],
  ['library/Llama3.1:70b', 'llama-70b', [3, 1]],
  ['mixtral-8x7b', 'mixtral-8x7b', []],
])('the family of %s', (name, family, version) => {
  expect(modelFamily(name)).toEqual({ family, version });
});

test('an effort moves to the nearest level, upwards on a tie', () => {
  expect(closestEffort('medium', ['low', 'high'])).toBe('high');
  expect(closestEffort('medium', ['low', 'xhigh'])).toBe('low');
});

test.each([
  [8192, 4000, 'fr-FR', 'parakeet-tdt-0.6b-v3-int8'],
  [8192, 2000, 'fr-FR', 'canary-180m-flash-int8'],
  [8192, 2000, 'pl', 'parakeet-tdt-0.6b-v3-int8'],
  [32_000, 2000, 'de', 'fastconformer-de-int8'],
  [4096, 2000, 'de', undefined],
  [32_000, 8000, 'ja', undefined],
])('with %i MB, %i free, "%s" is heard by %s', (totalRamMb, freeRamMb, language, id) => {
  const offers = speechModelOffers({ totalRamMb, freeRamMb, cpuCores: 8 }, language, () => false);
  expect(offers.find(({ recommended, purpose }) => recommended && purpose === 'stt')?.id).toBe(id);
});

test.each<[ModelUse, string, object]>([
  [
    'voice',
    'ears',
    { routing: { stt: 'local', voice: 'local' }, voice: { engine: 'auto', realtime: 'off' }, download: 'ears' },
  ],
  ['voice', 'openai:live', { routing: { voice: 'openai:live' }, voice: { engine: 'auto', realtime: 'auto' } }],
  ['speech', 'mouth', { routing: { speech: 'local' }, voice: { localTts: 'mouth' } }],
  ['stt', 'groq:whisper', { routing: { stt: 'groq:whisper' }, voice: { localStt: '' } }],
])('picking for %s "%s"', (use, value, patch) => {
  const local = [
    { id: 'ears', purpose: 'stt', installed: false },
    { id: 'mouth', purpose: 'tts', installed: true },
  ] as const;
  expect(routingForUse(use, value, local)).toEqual(patch);
});
