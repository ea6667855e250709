import type { LineCall } from '../records/message.ts';

type CallState = 'ringing' | 'declined' | 'missed' | 'running' | 'ended';

export function callStateAt({ ring, endedAt }: LineCall, now: number): CallState {
  if (!ring || ring.answeredAt !== undefined) return endedAt === undefined ? 'running' : 'ended';
  if (ring.declined) return 'declined';
  return endedAt !== undefined || now >= ring.until ? 'missed' : 'ringing';
}
