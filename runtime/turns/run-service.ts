import type { JsonObject } from '../../common/json.ts';

interface Run {
  trigger: string;
  conversationId?: string;
  taskId?: string;
  startedAt?: number;
}

/** What the runtime needs of the run journal so far. It is not built yet. */
export interface RunService {
  get(runId: string): Run | undefined;
  /** The agent's newest runs. */
  list(agentId: string, limit: number): Run[];
  items(runId: string): { kind: string; name?: string; data: JsonObject }[];
}
