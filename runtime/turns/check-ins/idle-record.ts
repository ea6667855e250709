import { attempt } from '../../../common/attempt.ts';
import { asObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';

const namespace = 'idle';

/** Where it is kept. */
export function idleMark(agentId: string): readonly [ns: string, key: string] {
  return [namespace, agentId];
}

interface IdleRecord {
  /** Check-ins in a row that did not make the agent work and finish. */
  asks: number;
  /** Check-ins in a row. */
  chain: number;
  stuckAt?: number;
}

export function idleRecord(services: Services, agentId: string): IdleRecord {
  return recordIn(attempt(() => services.kv.get(namespace, agentId)));
}

/** The agents that are stuck, each since when. */
export function stuckAgents(services: Services): Map<string, number> {
  const stuck = new Map<string, number>();
  for (const { key, value } of attempt(() => services.kv.list(namespace)) ?? []) {
    const { stuckAt } = recordIn(value);
    if (stuckAt) stuck.set(key, stuckAt);
  }
  return stuck;
}

export function saveIdleRecord(services: Services, agentId: string, record: IdleRecord): void {
  services.kv.set(namespace, agentId, record, services.clock.now());
}

export function clearIdleRecord(services: Services, agentId: string): void {
  services.kv.delete(namespace, agentId);
}

function recordIn(stored: unknown): IdleRecord {
  const { asks, chain, stuckAt } = asObject(stored);
  return { asks: countIn(asks), chain: countIn(chain), stuckAt: countIn(stuckAt) || undefined };
}

function countIn(value: unknown): number {
  return typeof value === 'number' && value > 0 ? value : 0;
}
