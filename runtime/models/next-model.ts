import type { KvStore } from '../storage/kv-store.ts';

const nextModel = 'next_model';
const nextTaskRoute = 'next_route_task';

/** A wish for the effort or temperature of an agent's coming turns. */
export interface NextRoute {
  effort?: string;
  temperature?: number;
  reason?: string;
  at: number;
}

/** For every turn of the agent on that task. */
export function setNextTaskRoute(kv: KvStore, agentId: string, taskId: string, route: NextRoute): void {
  if (route.effort === undefined && route.temperature === undefined) return;
  kv.set(nextTaskRoute, `${agentId}:${taskId}`, route, route.at);
}

/** Drops an agent's pending one-off model choice, unless it names this model. */
export function clearNextModelUnless(kv: KvStore, agentId: string, modelId: unknown): void {
  const pending = kv.get<{ modelId?: string }>(nextModel, agentId);
  if (!modelId || pending?.modelId !== modelId) kv.delete(nextModel, agentId);
}
