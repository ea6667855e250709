import { eachField, jsonObject, type Row, textOrUndefined } from '../columns.ts';
import type { JsonObject } from '../json.ts';
import type { Origin } from '../origin.ts';
import type { CostBasis } from './run-cost.ts';

const stages = {
  queued: 'goes on',
  running: 'goes on',
  done: 'over',
  failed: 'over',
  interrupted: 'over',
  unknown: 'unsure',
} as const;

type RunStatus = keyof typeof stages;

/** One turn of an agent, as the journal keeps it. */
export interface Run {
  id: string;
  agentId: string;
  /** The reason of the wake that started it. */
  trigger: string;
  status: RunStatus;
  conversationId?: string;
  taskId?: string;
  splitId?: string;
  origin?: Origin;
  engine?: string;
  /** The catalog's id. */
  model?: string;
  effort?: string;
  accountId?: string;
  deviceId?: string;
  /** Why this model was chosen. */
  route?: JsonObject;
  startedAt?: number;
  endedAt?: number;
  inputTokens?: number;
  outputTokens?: number;
  cachedTokens?: number;
  cacheWriteTokens?: number;
  modelCalls?: number;
  costUsd?: number;
  costBasis?: CostBasis;
  notionalUsd?: number;
  error?: string;
  summary?: string;
}

/** Whether the turn goes on. */
export function stageOfRun({ status }: Pick<Run, 'status'>): (typeof stages)[RunStatus] {
  return stages[status];
}

/** "unknown": the call was cut off, and may or may not have had its effect. It is never repeated unasked. */
type EffectStatus = 'none' | 'pending' | 'unknown' | 'confirmed' | 'failed';

export interface RunItem {
  id: string;
  runId: string;
  seq: number;
  kind: 'tool_call' | 'tool_result' | 'reasoning' | 'note' | 'plan' | 'error';
  name?: string;
  data: JsonObject;
  effectStatus: EffectStatus;
  createdAt: number;
}

export function runItemFromRow(row: Row): RunItem {
  return eachField({
    id: String(row.id),
    runId: String(row.run_id),
    seq: Number(row.seq),
    kind: row.kind as RunItem['kind'],
    name: textOrUndefined(row.name),
    data: jsonObject<JsonObject>(row.data) ?? {},
    effectStatus: (row.effect_status ?? 'none') as EffectStatus,
    createdAt: Number(row.created_at),
  });
}
