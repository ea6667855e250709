import type { JsonObject } from '../../../common/json.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import { engineKinds } from '../../../common/models/providers.ts';
import type { Account, UsageLimits } from '../../../common/records/account.ts';
import type { EngineRequest, EngineResult, SessionRef, TraceCall } from './engine-request.ts';
import type { ForkRequest, KeepOpenRequest, RebuildProbe, RebuildRequest } from './session-requests.ts';

export const engineIds = [...engineKinds, 'fake'] as const;

export type EngineId = (typeof engineIds)[number];

/** When each says what a turn has used (`spent`). Of those that say it at the end alone, nobody can know the cost before. */
export const tellsSpent = {
  codex: 'meanwhile',
  claude: 'meanwhile',
  openai: 'meanwhile',
  anthropic: 'meanwhile',
  compatible: 'meanwhile',
  acp: 'at the end',
  fake: 'at the end',
} as const satisfies Record<EngineId, 'meanwhile' | 'at the end'>;

/** A flag that is left out is false. */
export interface EngineCaps {
  /** Keeps a session of its own between turns. */
  sessions?: boolean;
  /** Offers the runtime's tools to the model natively. */
  dynamicTools?: boolean;
  /** Reaches the runtime's tools over MCP. */
  mcp?: boolean;
  images?: boolean;
  /** Can end a turn with the conflict that its session cannot continue. */
  rebase?: boolean;
  /** Honours `outputSchema`. */
  structured?: boolean;
  /**
   * Its agent has built-in tools that run outside the runtime's pipeline. "asks": none of them reads a file that the gate has
   * not opened. "reads": one may, at least in its working folder. In a turn for others, that one starts in an empty folder.
   */
  ownTools?: 'asks' | 'reads';
  /** None of its own tools runs a command or reads a file. */
  noShell?: boolean;
  fork?: boolean;
  rebuild?: boolean;
  revert?: boolean;
  /** Takes earlier tool calls natively. */
  trace?: boolean;
}

export interface AccountCheck {
  state: 'ok' | 'needs_login' | 'error' | 'cooling' | 'unreachable';
  message?: string;
  email?: string;
  plan?: string;
  limits?: UsageLimits;
  /** The error will not pass by itself, so a background check may record it. */
  lasting?: boolean;
  /** The program is not installed. */
  missing?: boolean;
}

export interface ListedModel {
  model: string;
  name: string;
  efforts: Effort[];
  defaultEffort?: Effort;
  vision?: boolean;
  audioIn?: boolean;
  contextTokens?: number;
  /** A local server only passes it on: it runs elsewhere. */
  passedOn?: boolean;
  hidden?: boolean;
}

/** Raw requests to an engine's process. */
export interface RealtimeChannel {
  request(method: string, params: JsonObject, timeoutMs?: number): Promise<unknown>;
  /** Keeps the process alive until the returned function is called. */
  hold(): () => void;
}

export interface AuthMethod {
  id: string;
  name?: string;
  description?: string;
}

/**
 * What a steered text may hold up, where the engine has a say in it. "now": the model reads it before the calls run that
 * it has asked for. "next": they run, and the turn goes on until it was read. "any": the turn may end without it.
 */
export type SteerHaste = 'now' | 'next' | 'any';

/** Carries turns and helper calls to a model. An optional operation is absent where the engine cannot do it. */
export interface Engine {
  readonly id: EngineId;
  readonly caps: EngineCaps;
  /** `steer` calls its third argument once the text has really entered the model's input. */
  readonly steerConfirms?: boolean;

  /** How long it waits for the answer to a tool call, where it waits less than the runtime would. */
  longestCallMs?(account: Account): number | undefined;

  listModels(account: Account): Promise<ListedModel[]>;
  /** Never fails: its own failures are the state "error". */
  checkAccount(account: Account, options?: { details?: boolean; background?: boolean }): Promise<AccountCheck>;
  /** Failures come back in the result; only what `beforeDispatch` throws passes through. */
  run(request: EngineRequest): Promise<EngineResult>;
  dispose(): Promise<void>;

  // Into a running turn; false when that run is not running or cannot take it now.
  steer?(runId: string, text: string, taken?: () => void, haste?: SteerHaste): Promise<boolean>;
  /** Takes a steered text back, known by its `taken`; false once the model may have read it. */
  recall?(taken: () => void): boolean;
  tell?(runId: string, call: TraceCall): Promise<boolean>;
  setModel?(runId: string, model: string, effort: Effort): Promise<boolean>;

  // Sessions
  keepOpen?(request: KeepOpenRequest): Promise<SessionRef>;
  prewarm?(account: Account): Promise<void>;
  unload?(account: Account, ref: string): Promise<void>;
  fork?(request: ForkRequest): Promise<{ ref: string; generation?: number }>;
  rebuild?(request: RebuildRequest): Promise<SessionRef & { items: number }>;
  rebuildVersion?(account: Account): Promise<string | undefined>;
  probeRebuild?(account: Account, cwd: string): Promise<RebuildProbe>;
  /** Whether a session's transcript is as the runtime left it, by the seal that the engine set after the last turn. */
  managedResume?(account: Account, ref: string): Promise<boolean>;
  /**
   * Has all go that its program keeps of a session, and of no other. Gives a short outcome for the log. Each engine must
   * say whether there is any such thing.
   */
  readonly deleteSession: ((account: Account, ref: string) => Promise<string>) | undefined;
  /** Where that program's databases still hold the bytes of what was deleted: wipes them. */
  wipeDeleted?(account: Account): Promise<void>;

  // Processes; each says how many it ended.
  stopBackground?(): Promise<number>;
  releaseIdle?(): Promise<number>;

  // Accounts
  /** Whether the account's process runs, so that a call starts without delay. */
  warm?(account: Account): boolean;
  /** The same `key` sent again never redeems a second reset. Gives the outcome in the engine's own word. */
  consumeReset?(account: Account, key: string, creditId?: string): Promise<string>;
  realtime?(account: Account): Promise<RealtimeChannel>;
  purgeHistories?(account: Account): Promise<{ purged: boolean; message?: string }>;
  authMethods?(account: Account): Promise<AuthMethod[]>;
  authenticate?(account: Account, methodId?: string): Promise<boolean | 'timeout'>;
}
