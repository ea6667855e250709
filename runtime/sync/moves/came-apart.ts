import type { KvStore } from '../../storage/kv-store.ts';

const namespace = 'move.apart';

/** The agent goes on here without what it did on the PC that it came from, which is away. */
export function noteApart(kv: KvStore, agentId: string, isApart: boolean, at: number): void {
  if (isApart) kv.set(namespace, agentId, true, at);
  else kv.delete(namespace, agentId);
}

/** Whether the agent was without it until now. */
export function cameApart(kv: KvStore, agentId: string): boolean {
  return kv.delete(namespace, agentId);
}
