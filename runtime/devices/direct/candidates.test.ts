import { expect, test } from 'vitest';
import { isUsableCandidate } from './candidates.ts';

test.each([
  ['192.168.1.20 5000 typ host', true],
  ['203.0.113.9 40000 typ srflx raddr 10.0.0.1 rport 5000', true],
  ['2001:db8::7 5000 typ host', true],
  ['0e1f8a6c-52b0.local 5000 typ host', true],
  ['nas.local.example.org 5000 typ host', false],
  ['192.168.1.20 1023 typ host', false],
  ['192.168.1.20 5000 typ other', false],
  ['127.0.0.1 5000 typ host', false],
  ['::1 5000 typ host', false],
  ['::ffff:127.0.0.1 5000 typ host', false],
  ['169.254.9.9 5000 typ host', false],
  ['fe80::1 5000 typ host', false],
  ['224.0.0.251 5353 typ host', false],
])('of what another PC names, only addresses of other machines are tried: %s', (address, isUsable) => {
  expect(isUsableCandidate(`a=candidate:1 1 UDP 2130706431 ${address}`)).toBe(isUsable);
  expect(isUsableCandidate(`a=candidate:1 1 tcp 2130706431 ${address}`)).toBe(false);
});
