import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { ToolCallResult } from '../../tools/tool-result.ts';
import type { EngineEvent } from '../contract/engine-event.ts';
import type { Keepsake, TraceCall } from '../contract/engine-request.ts';

export type Emit = (event: EngineEvent) => void;

export interface ModelCall {
  id: string;
  /** As the model sent it. */
  name: string;
  /** Nothing when they did not parse. */
  args: unknown;
}

export interface CallResult {
  id: string;
  output: ToolCallResult;
}

export interface TracedCall extends TraceCall {
  id: string;
  /** The tool's name on the wire. */
  name: string;
}

export interface StepResult {
  text: string;
  calls: ModelCall[];
  /** The model ended its turn. */
  done: boolean;
  /** The provider paused the turn: the same conversation is to be sent again. */
  continue?: boolean;
  usage?: TokenUsage;
  /** Goes back with this answer in later turns. */
  kept?: Keepsake;
}

/**
 * The messages of one turn in a provider's form. They only ever grow at the end, so that each request begins with the
 * one before it and is read from the provider's cache.
 */
export interface ApiConversation {
  /** Sends the whole conversation, reads the answer and appends it. */
  step(emit: Emit): Promise<StepResult>;
  addResults(results: CallResult[]): void;
  addUserText(text: string): void;
  /** Appends earlier calls as if the model had made them. */
  injectTrace(calls: TracedCall[]): void;
}
