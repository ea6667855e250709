import { expect, test } from 'vitest';
import { providerEntry } from '../../../../../common/models/provider-catalog.ts';
import { checkDraft, newDraft, withService } from './connection-draft.ts';

test.each([
  ['a known service needs its key', newDraft('openai'), undefined],
  [
    'and keeps its own address',
    { ...newDraft('openai'), key: ' k\n' },
    { provider: 'openai', apiKey: 'k', label: 'OpenAI' },
  ],
  ['another server needs a host', newDraft('other', 'ftp://box'), undefined],
  [
    'but no key',
    newDraft('other', ' https://Box.example/v1// '),
    { provider: 'compatible', baseUrl: 'https://Box.example/v1', label: 'box.example' },
  ],
  [
    'and its address may lack the scheme',
    newDraft('other', 'localhost:8080/v1'),
    { provider: 'compatible', baseUrl: 'http://localhost:8080/v1', label: 'localhost:8080' },
  ],
  [
    'which is secure elsewhere',
    newDraft('other', 'box.example'),
    { provider: 'compatible', baseUrl: 'https://box.example', label: 'box.example' },
  ],
  ["unless it speaks Anthropic's protocol", newDraft('other', 'https://box.example', 'anthropic'), undefined],
])('%s', (_, draft, toAdd) => expect(checkDraft(draft).toAdd).toEqual(toAdd));

test('a media service can be added but not tested', () => {
  expect(checkDraft({ ...newDraft('fal'), key: 'k' })).toMatchObject({ toAdd: { provider: 'fal' }, toTest: undefined });
});

test.each([
  ['openai', 'openrouter'],
  ['openai', 'other'],
  ['other', 'openai'],
  ['ollama', 'vllm'],
])('a key for %s does not go along to %s', (from, to) => {
  expect(withService({ ...newDraft(from), key: 'k' }, providerEntry(to)!).key).toBe('');
});
