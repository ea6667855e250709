import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { resourcesDir } from '../../../../scripts/folders.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import { ModelPriors } from '../priors/model-priors.ts';
import { readPriors } from '../priors/read-priors.ts';
import { entryFromListing } from './catalog-entry.ts';

const knowledge = {
  priors: ModelPriors.shipped(resourcesDir, memoryLog()),
  prices: new Map([['claude-opus-7', { inputPerM: 3, outputPerM: 15 }]]),
};
const noWork = { strengths: expect.objectContaining({ chat: -1, coding: -1, decision: -1 }) };

// biome-ignore format: one case a line
test.each<[string, string, object]>([
  ['anthropic', 'claude-sonnet-4-5-20250929', { name: 'Claude Sonnet 4.5', tier: 'strong', relCost: 0.3, price: { source: 'priors' } }],
  ['openrouter', 'openai/gpt-5-mini', { name: 'GPT-5 mini', tier: 'small' }],
  ['openrouter', 'anthropic/claude-opus-7', { name: 'anthropic/claude-opus-7', tier: 'frontier', relCost: 0.3, price: { source: 'feed' } }],
  ['openai', 'gpt-5.3', { name: 'gpt-5.3', smarts: 88, relCost: 0.3, caps: { vision: true } }],
  ['openai', 'gpt-7-mini', { tier: 'small', relCost: 0.05 }],
  ['google', 'models/gemini-9-ultra', { tier: 'strong' }],
  ['compatible', 'unheard-of', { tier: 'strong', relCost: 0.3, strengths: {} }],
  ['ollama', 'gpt-oss:20b', { tier: 'local', relCost: 0 }],
  ['google', 'models/lyria-3.5', { functions: ['music'], relCost: 0.15, ...noWork }],
  ['groq', 'whisper-large-v3', { functions: ['stt'], ...noWork }],
  ['openai', 'gpt-4o-mini-tts', { name: 'gpt-4o-mini-tts', functions: ['tts'], ...noWork }],
  ['compatible', 'eleven_text_to_sound_v2', { functions: ['sound'] }],
  ['openai', 'text-embedding-3-small', noWork],
  ['openai', 'gpt-4o-realtime-preview', noWork],
  ['openai', 'omni-moderation-latest', noWork],
])('what is known of %s:%s', (provider, model, known) => {
  const connection = { id: provider, provider, engine: 'compatible' } as const;
  expect(entryFromListing(connection, { model, name: model, efforts: [] }, knowledge)).toMatchObject(known);
});

test('no shipped prior is hidden behind an earlier one', () => {
  const { models } = readPriors(JSON.parse(readFileSync(join(resourcesDir, 'model-priors.json'), 'utf8')));
  const hidden = models.filter(({ match }) => knowledge.priors.forModel(match.replaceAll('*', '§'))?.match !== match);
  expect(hidden.map(({ match }) => match)).toEqual([]);
});
