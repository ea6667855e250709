// One-off wishes for an agent's coming turns: its own, its companion's, or those that came with a task.

import { dropUndefined } from '../../common/columns.ts';
import { isClosedStatus } from '../../common/tasks/task-state.ts';
import type { Services } from '../services.ts';
import type { KvStore } from '../storage/kv-store.ts';
import type { NeedKind } from './routing/route-request.ts';

const nextRoute = 'next_route';
const nextModel = 'next_model';
const nextTaskRoute = 'next_route_task';

/** A wish for the effort or temperature. */
export interface NextRoute {
  effort?: string;
  temperature?: number;
  reason?: string;
  /** "subconscious" or "task"; absent when the agent asked itself. */
  by?: string;
  at: number;
}

/** A wish for a model. It takes effect with the next context, or with `now` at once. */
interface NextModel {
  modelId?: string;
  need?: NeedKind;
  /** The model that the need is measured against. */
  from?: string;
  reason?: string;
  now?: boolean;
  at: number;
}

/** All that is wished for one turn. `stepAt` and `modelAt` name the two wishes, to take them once they are used. */
export type NextChoice = Partial<NextRoute & NextModel> & { stepAt?: number; modelAt?: number };

export function setNextRoute(kv: KvStore, agentId: string, wish: NextRoute & NextModel): void {
  const { effort, temperature, reason, by, modelId, need, from, now, at } = wish;
  if (effort !== undefined || temperature !== undefined) {
    kv.set(nextRoute, agentId, { effort, temperature, reason, by, at }, at);
  }
  if (modelId || need) kv.set(nextModel, agentId, { modelId, need, from, reason, now, at }, at);
}

/** For every turn of the agent on that task. */
export function setNextTaskRoute(kv: KvStore, agentId: string, taskId: string, route: NextRoute): void {
  if (route.effort === undefined && route.temperature === undefined) return;
  kv.set(nextTaskRoute, `${agentId}:${taskId}`, route, route.at);
}

/** For the PC to which the agent's work on the task goes. */
export function nextTaskRouteOf(kv: KvStore, agentId: string, taskId: string): NextRoute | undefined {
  return kv.get<NextRoute>(nextTaskRoute, `${agentId}:${taskId}`);
}

/** With a time, takes that effort wish alone, so that a newer one stays. Without, takes both wishes as one. */
export function takeNextRoute(kv: KvStore, agentId: string, at?: number): (NextRoute & NextModel) | undefined {
  const step = kv.get<NextRoute>(nextRoute, agentId);
  if (at !== undefined && step?.at !== at) return undefined;
  kv.delete(nextRoute, agentId);
  if (at !== undefined) return step;
  const model = kv.get<NextModel>(nextModel, agentId);
  clearNextModel(kv, agentId);
  return step ? { ...model, ...step } : model;
}

export function clearNextModel(kv: KvStore, agentId: string): void {
  kv.delete(nextModel, agentId);
}

export function clearNextModelIf(kv: KvStore, agentId: string, at: number): void {
  if (kv.get<NextModel>(nextModel, agentId)?.at === at) clearNextModel(kv, agentId);
}

/** Drops an agent's pending one-off model choice, unless it names this model. */
export function clearNextModelUnless(kv: KvStore, agentId: string, modelId: unknown): void {
  if (!modelId || kv.get<NextModel>(nextModel, agentId)?.modelId !== modelId) clearNextModel(kv, agentId);
}

/** Also drops the wishes of every task of the agent that `isStale`. */
export function nextModelChoice(
  kv: KvStore,
  agentId: string,
  taskId: string | undefined,
  isStale: (taskId: string) => boolean,
): NextChoice | undefined {
  let task: NextRoute | undefined;
  for (const { key, value } of kv.list<NextRoute>(nextTaskRoute, `${agentId}:`)) {
    const id = key.slice(agentId.length + 1);
    if (isStale(id)) kv.delete(nextTaskRoute, key);
    else if (id === taskId) task = value;
  }
  const step = kv.get<NextRoute>(nextRoute, agentId);
  const model = kv.get<NextModel>(nextModel, agentId);
  if (!step && !model && !task) return undefined;

  const asker = step?.effort ? step : task?.effort ? { ...task, by: 'task' } : undefined;
  return dropUndefined({
    ...model,
    effort: asker?.effort,
    temperature: step?.temperature ?? task?.temperature,
    by: asker?.by,
    reason: asker?.by === 'task' || asker?.by === 'subconscious' ? asker.reason : undefined,
    at: (step ?? model ?? task)?.at,
    stepAt: step?.at,
    modelAt: model?.at,
  });
}

/** All that is wished for the agent's next turn on that task. */
export function wishesFor({ kv, tasks }: Services, agentId: string, taskId?: string): NextChoice | undefined {
  return nextModelChoice(kv, agentId, taskId, (id) => isClosedStatus(tasks.repo.get(id)?.status ?? 'dropped'));
}

/** The need that a loose word in place of a model's name means. */
export function needWord(text: string): NeedKind | undefined {
  const word = text.trim().toLowerCase();
  if (word === 'cheap') return 'cheaper';
  return word === 'strong' ? 'stronger' : undefined;
}
