import type { Origin } from '../../common/origin.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { Services } from '../services.ts';
import type { SplitFacts } from '../splits/split-facts.ts';

/** The turn a tool is called from. */
export interface ToolCaller {
  agent: Agent;
  runId: string;
  conversationId?: string;
  taskId?: string;
  /** The key of the mode the turn works in. */
  mode: string;
  modelId?: string;
  /** Of a part's turn. */
  split?: SplitFacts;
  origin?: Origin;
  /** The calling PC's name, on a call that came from a linked PC. */
  fromPc?: string;
  signal: AbortSignal;
  /** Sets the line shown while the call runs. */
  status(text: string): void;
}

/** What a tool gets beside its arguments. */
export interface ToolContext extends ToolCaller {
  services: Services;
  callId: string;
  /** The PC the call was sent to, when it is another one. */
  deviceId?: string;
}
