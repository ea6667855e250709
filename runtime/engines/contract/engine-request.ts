import type { ErrorData } from '../../../common/errors.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Masker } from '../../../common/redaction/mask-strings.ts';
import type { ToolCallResult } from '../../tools/tool-result.ts';
import type { EngineEvent } from './engine-event.ts';

export interface SystemPrompt {
  stable: string;
  /** The part that changes with each turn. */
  volatile: string;
}

/** A session that the engine keeps itself. */
export interface SessionRef {
  ref: string;
  generation: number;
}

export interface ToolSpec {
  name: string;
  description: string;
  inputSchema: JsonSchema;
}

export interface TraceCall {
  tool: string;
  args: JsonObject;
  output: string;
}

export interface PastCall extends TraceCall {
  id: string;
  isError?: boolean;
}

/**
 * What a service sent with an answer and wants to see again with it in each later request, such as the model's thoughts
 * or a seal on its calls. Nobody else can use it.
 */
export interface Keepsake {
  /** The service and the model that it goes back to. */
  by: string;
  /** Fields of the answer's message, and of its calls by their ids. */
  message?: JsonObject;
  calls?: Record<string, JsonObject>;
  /** How many characters of it the model reads. */
  chars?: number;
}

/** A message of earlier turns; an answer comes with its calls and their results. */
export type PastMessage =
  { role: 'user'; parts: string[] } | { role: 'assistant'; text: string; calls: PastCall[]; kept?: Keepsake };

/** Engines read the files from `path` themselves; `text` is a transcript or the extracted text. */
export type InputItem =
  | { type: 'text'; text: string }
  | { type: 'image'; path: string; mime: string }
  | { type: 'audio' | 'file'; path: string; name: string; mime: string; text?: string };

export interface EngineRequest {
  runId: string;
  /** "system" for helper calls. */
  agentId: string;
  account: Account;
  /** The provider's name for the model, not the catalog's id. */
  model: string;
  effort: Effort;
  temperature?: number;
  /** Absent for a new session. */
  session?: SessionRef & { contextTokens?: number };
  system: SystemPrompt;
  tools: ToolSpec[];
  /** What came before the input, for an engine without sessions. */
  history?: PastMessage[];
  input: InputItem[];
  trace?: { calls: TraceCall[] };
  /** Never throws. */
  callTool(name: string, args: JsonObject, callId: string): Promise<ToolCallResult>;
  mcp?: { url: string; token: string };
  cwd: string;
  /** Where the work lies, when the engine may not start there. */
  closedFolder?: string;
  outputSchema?: JsonSchema;
  readOnly?: boolean;
  /** A helper line whose session may stay warm between calls. */
  keep?: boolean;
  /** Asks for the engine's own image generation, with all its other tools off. */
  nativeTools?: 'image';
  onEvent(event: EngineEvent): void;
  /** Whether commands may run on after the turn. Else it lasts until they have ended. */
  mayLeaveCommands?: boolean;
  /** Such an engine hands over each whole answer of the model, before its calls run. */
  onStep?(text: string, kept?: Keepsake, calls?: readonly { name: string; args: JsonObject }[]): void;
  /** When a turn is stopped, the reason is a `cancelled` error with `stopKind` in its details. */
  signal: AbortSignal;
  /** For a text that the engine cuts before it reports it: half a secret can no longer be masked. */
  mask?: Masker;
  /** Called right before the prompt goes to the model; throws when that would be forbidden paid use. */
  beforeDispatch?(): void;
}

/** Commands that run on after their turn, in the program that it ran on. */
export interface LeftCommands {
  /** What runs, in the agent's own words. */
  readonly names: readonly string[];
  /** Calls whenever some have ended by themselves, with what there is to say of that. */
  follow(onEnd: (news: string) => void): void;
  /** Nothing is said of the commands that this ends. */
  stop(): Promise<void>;
}

export interface EngineResult {
  text: string;
  stop: 'done' | 'error' | 'interrupted' | 'limit';
  /** Whenever `stop` is not "done". Its code and wording decide whether the turn fails over. */
  error?: ErrorData;
  structured?: unknown;
  usage?: TokenUsage;
  /** How much of the session's running sum in `usage` was there before the turn, such as from a fork's parent. */
  costBeforeUsd?: number;
  session?: SessionRef & { turn?: string };
  contextTokens?: number;
  contextWindow?: number;
  files?: { name: string; mime: string; dataBase64: string }[];
  compacted?: boolean;
  left?: LeftCommands;
  /** The turn came to nothing, and the session does not hold its input. */
  unread?: boolean;
  /** The trace went into the input as text; a string says why. */
  traceAsText?: boolean | string;
}
