import type { JsonObject } from '../../common/json.ts';

export interface Run {
  agentId: string;
  trigger: string;
  status?: 'queued' | 'running' | 'done' | 'failed' | 'interrupted' | 'unknown';
  conversationId?: string;
  taskId?: string;
  startedAt?: number;
}

export interface RunItem {
  kind: string;
  name?: string;
  data: JsonObject;
}

/** What the runtime needs of the run journal so far. It is not built yet. */
export interface RunService {
  get(runId: string): Run | undefined;
  /** The agent's newest runs. */
  list(agentId: string, limit: number): Run[];
  /** The same without the runs of split parts. */
  listTopLevel(agentId: string, limit: number): Run[];
  items(runId: string): RunItem[];
}
