import { isPlainObject } from '../json.ts';

const maxSdpChars = 12_288;

/** By these the windows of two people find each other, to carry the sound between them. */
export type CallSignal = { op: 'hello' | 'bye' } | { op: 'offer' | 'answer'; sdp: string };

/** Nothing for whatever is no signal. */
export function readCallSignal(value: unknown): CallSignal | undefined {
  const { op, sdp } = isPlainObject(value) ? value : {};
  if (op === 'hello' || op === 'bye') return { op };
  const isSdp = typeof sdp === 'string' && sdp.length > 0 && sdp.length <= maxSdpChars;
  return (op === 'offer' || op === 'answer') && isSdp ? { op, sdp } : undefined;
}
