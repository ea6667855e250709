import { expect, test } from 'vitest';
import { checkReceiver, documentsBase } from './receiver.ts';

const receiver = { publicKey: 'A'.repeat(43), project: 'made-up', apiKey: 'k'.repeat(20) };

test.each([
  ['HTTP://LocalHost:08080/', 'http://localhost:8080'],
  ['https://[::1]', 'https://[::1]'],
])('the stand-in %s is kept as %s', (endpoint, kept) => {
  expect(checkReceiver({ ...receiver, endpoint, more: 1 })).toEqual({ ...receiver, endpoint: kept });
  expect(documentsBase({ ...receiver, endpoint: kept })).toBe(
    `${kept}/v1/projects/made-up/databases/(default)/documents`,
  );
});

test.each([
  { publicKey: `${'A'.repeat(43)}=` },
  { project: 'made-up-' },
  { apiKey: 'short' },
  { endpoint: null },
  { endpoint: '' },
  { endpoint: 'http://192.168.1.5:8080' },
  { endpoint: 'http://127.0.0.1:0' },
  { endpoint: 'http://127.0.0.1:65536' },
  { endpoint: 'http://127.0.0.1/x' },
  { endpoint: 'http://127.0.0.1@example.org' },
])('a receiver with %j is none', (fault) => {
  expect(checkReceiver({ ...receiver, ...fault })).toBeUndefined();
});
