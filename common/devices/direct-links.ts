import type { PeerMode } from '../settings/choices.ts';

/** Why no other device comes straight to a PC: it lets in none, or only over a network in which it is not. */
export function closedDoor(mode: PeerMode, addresses: readonly string[]): 'off' | 'no tailnet' | undefined {
  if (mode === 'off') return 'off';
  return mode === 'tailscale' && addresses.length === 0 ? 'no tailnet' : undefined;
}
