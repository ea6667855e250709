import type { CallRecord } from '../records/call.ts';

export type CallState = 'ringing' | 'declined' | 'missed' | 'running' | 'ended';

export function callStateAt({ ring, endedAt }: Pick<CallRecord, 'ring' | 'endedAt'>, now: number): CallState {
  if (!ring || ring.answeredAt !== undefined) return endedAt === undefined ? 'running' : 'ended';
  if (ring.declined) return 'declined';
  return endedAt !== undefined || now >= ring.until ? 'missed' : 'ringing';
}
