import { isPlainObject } from '../json.ts';

const maxSdpChars = 12_288;

/**
 * By these the windows of two people find each other, to carry the sound between them, and tell each other when their
 * person speaks: a window knows that sooner and more surely than whoever hears it.
 */
export type CallSignal =
  { op: 'hello' | 'bye' } | { op: 'offer' | 'answer'; sdp: string } | { op: 'speaks'; on: boolean };

/** Nothing for whatever is no signal. */
export function readCallSignal(value: unknown): CallSignal | undefined {
  const { op, sdp, on } = isPlainObject(value) ? value : {};
  if (op === 'hello' || op === 'bye') return { op };
  if (op === 'speaks') return typeof on === 'boolean' ? { op, on } : undefined;
  const isSdp = typeof sdp === 'string' && sdp.length > 0 && sdp.length <= maxSdpChars;
  return (op === 'offer' || op === 'answer') && isSdp ? { op, sdp } : undefined;
}
