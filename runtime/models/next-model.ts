import type { KvStore } from '../storage/kv-store.ts';

const nextModel = 'next_model';

/** Drops an agent's pending one-off model choice, unless it names this model. */
export function clearNextModelUnless(kv: KvStore, agentId: string, modelId: unknown): void {
  const pending = kv.get<{ modelId?: string }>(nextModel, agentId);
  if (!modelId || pending?.modelId !== modelId) kv.delete(nextModel, agentId);
}
