import type { Origin } from '../../common/origin.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { SplitFacts } from '../../common/records/split-facts.ts';
import type { GateCapability } from '../../common/security/security-settings.ts';
import type { Yes } from '../security/gate/yes.ts';
import type { Services } from '../services.ts';
import type { TurnReader } from '../turns/reader/turn-reader.ts';
import type { Need } from './tool-definition.ts';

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
  /**
   * On a call that came from another PC or company: its name. The agent is nobody here, so nothing can wake it later: a tool that
   * promises to says so in `refusedToGuests`.
   */
  fromPc?: string;
  /** On a call from another PC of the person: the turn there, which a wake from here reaches. */
  turnThere?: { agentId: string; conversationId?: string; taskId?: string };
  /** On such a call: what this PC's person has to allow beside the step's own needs. */
  alsoNeeds?: readonly Need[];
  /** On such a call: what the person has allowed this step on the PC of theirs where it began. */
  said?: readonly GateCapability[];
  /** On such a call: the programs that the question there named. */
  apps?: readonly string[];
  /** How long the engine waits for an answer, where that is less than a call may take here. */
  longestCallMs?: number;
  signal: AbortSignal;
  /** Sets the line shown while the call runs. */
  status(text: string): void;
}

/** What a tool gets beside its arguments. */
export interface ToolContext extends ToolCaller {
  services: Services;
  callId: string;
  /** Who is told what the call gives. */
  reader: TurnReader;
  /** When the engine gives up on the call, on the clock of `performance.now()`. */
  answerBy?: number;
  /** The PC the call was sent to, when it is another one. */
  deviceId?: string;
}

/** What a tool gets when it runs: the gate let its step through. */
export interface ToolRun extends ToolContext {
  yes: Yes;
}

/** What is left of a call's time. A tool that waits answers before it is over, and says what goes on. */
export function msToAnswer({ answerBy = Infinity }: ToolContext): number {
  return Math.max(0, answerBy - performance.now());
}
