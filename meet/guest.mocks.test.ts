import { expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { ScriptedPeer } from '../runtime/devices/relay/relay.test-support.ts';
import { Guest } from './guest.ts';
import { isCertified } from './proofs.ts';

vi.mock('./proofs.ts', { spy: true });

test('of a flood of updates, only the last one is checked and reckoned', () => {
  const [guest, company] = [new Guest({} as WebSocket, '203.0.113.5'), new ScriptedPeer()];
  guest.pub = new ScriptedPeer().publicKey;
  for (let count = 0; count < 100; count++) guest.update({ cert: company.certify(guest.pub) });
  guest.foundBy('123456789');
  expect([guest.maySee(guest), vi.mocked(isCertified).mock.calls.length]).toEqual([true, 1]);
});
