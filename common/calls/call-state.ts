const goesOn = { ringing: true, running: true, declined: false, missed: false, ended: false };

export type CallState = keyof typeof goesOn;

interface Rung {
  ring?: { until: number; answeredAt?: number; declined?: unknown };
  endedAt?: number;
}

export function callStateAt({ ring, endedAt }: Rung, now: number): CallState {
  if (!ring || ring.answeredAt !== undefined) return endedAt === undefined ? 'running' : 'ended';
  if (ring.declined) return 'declined';
  return endedAt !== undefined || now >= ring.until ? 'missed' : 'ringing';
}

/** It rings or runs. */
export function isCallOpen(state: CallState): boolean {
  return goesOn[state];
}
