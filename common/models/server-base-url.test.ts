import { expect, test } from 'vitest';
import { attempt } from '../attempt.ts';
import { serverBaseUrl } from './server-base-url.ts';

test.each([
  ['ollama', 'http://192.168.1.5:11434/v1/', 'http://192.168.1.5:11434/v1'],
  ['compatible', 'http://172.31.0.2/v1', 'http://172.31.0.2/v1'],
  ['compatible', 'http://studio.local:1234/v1', 'http://studio.local:1234/v1'],
  ['lmstudio', 'http://[fd12::5]:1234/v1', 'http://[fd12::5]:1234/v1'],
  ['compatible', 'http://172.32.0.2/v1', undefined],
  ['compatible', 'http://192.168.1.5.example/v1', undefined],
  ['compatible', 'http://key@10.0.0.5/v1', undefined],
  ['ollama', 'https://models.example/v1', undefined],
])('%s at %s', (provider, baseUrl, taken) => {
  expect(attempt(() => serverBaseUrl({ provider, baseUrl }))).toBe(taken);
});
