import { attempt } from '../../../common/attempt.ts';
import { asObject } from '../../../common/json.ts';
import type { LeftOpen } from '../../../common/records/activity.ts';
import type { Services } from '../../services.ts';

const namespace = 'idle';

/** Where it is kept. */
export function idleMark(agentId: string): readonly [ns: string, key: string] {
  return [namespace, agentId];
}

const leftKinds = ['answer', 'failure'] as const satisfies readonly LeftOpen[];

interface IdleRecord {
  /** Check-ins in a row that did not make the agent work and finish. */
  asks: number;
  /** Check-ins in a row. */
  chain: number;
  stuckAt?: number;
  /** What its last turn left open besides tasks. */
  left?: LeftOpen;
}

export function idleRecord(services: Services, agentId: string): IdleRecord {
  return recordIn(attempt(() => services.kv.get(namespace, agentId)));
}

/** By agent. */
export function idleRecords(services: Services): Map<string, IdleRecord> {
  const stored = attempt(() => services.kv.list(namespace)) ?? [];
  return new Map(stored.map(({ key, value }) => [key, recordIn(value)]));
}

export function saveIdleRecord(services: Services, agentId: string, record: IdleRecord): void {
  services.kv.set(namespace, agentId, record, services.clock.now());
}

export function clearIdleRecord(services: Services, agentId: string): void {
  services.kv.delete(namespace, agentId);
}

function recordIn(stored: unknown): IdleRecord {
  const { asks, chain, stuckAt, left } = asObject(stored);
  return {
    asks: countIn(asks),
    chain: countIn(chain),
    stuckAt: countIn(stuckAt) || undefined,
    left: leftKinds.find((kind) => kind === left),
  };
}

function countIn(value: unknown): number {
  return typeof value === 'number' && value > 0 ? value : 0;
}
