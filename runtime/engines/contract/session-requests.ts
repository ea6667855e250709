import type { JsonObject } from '../../../common/json.ts';
import type { ToolStart } from './engine-event.ts';
import type { EngineRequest, SystemPrompt, ToolSpec } from './engine-request.ts';

type OnAccount = Pick<EngineRequest, 'runId' | 'agentId' | 'account' | 'model' | 'cwd'>;

export type KeepOpenRequest = Pick<EngineRequest, 'account' | 'model' | 'effort' | 'system' | 'cwd' | 'outputSchema'>;

export interface ForkRequest extends OnAccount {
  parentRef: string;
  lastTurn?: string;
}

/** One piece of an agent's context, as a rebuilt session is filled with it. */
export interface HistoryItem {
  itemId: string;
  /** Message, answer, tool or reasoning. */
  kind: 'm' | 'a' | 't' | 'r';
  role: 'user' | 'assistant' | 'tool';
  text: string;
  call?: {
    name: string;
    args: JsonObject;
    callId: string;
    output: string;
    ok?: boolean;
    own?: boolean;
    shows?: ToolStart['shows'];
    managed?: boolean;
  };
  calls?: string;
  reasoning?: { signature: string };
  origin?: { engine: string; accountId?: string; model: string };
  stamp?: string;
  nested?: boolean;
}

export interface RebuildRequest extends OnAccount {
  items: HistoryItem[];
  tools: ToolSpec[];
  toolNames: string[];
  system: SystemPrompt;
  generation: number;
  probe: RebuildProbe;
  /** Rolls that session back instead of making a new one. */
  revert?: { ref: string; beforeTurn: string };
}

export interface RebuildProbe {
  ok: boolean;
  version?: string;
  reason?: string;
  tier?: string;
  /** Whether Codex lists what was put into a thread, so that it can be counted. */
  verify?: 'count' | 'accepted';
  /** Whether Codex takes earlier scripts as calls. */
  custom?: boolean;
}
