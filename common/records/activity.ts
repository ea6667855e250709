import type { HeldCause } from '../org/line-waits.ts';
import type { Origin } from '../origin.ts';
import type { SplitGroup, SplitPart } from './split.ts';

/** A running turn, as the pages show it. */
export interface LiveActivity {
  agentId: string;
  runId: string;
  /** An answer that was cut off and taken up again began with an earlier turn (`wholeRun`). */
  startedAt: number;
  conversationId?: string;
  /** The chats it works in. */
  chats?: string[];
  /** By chat, when the last line was written that it has taken in on its way: each device numbers lines differently. */
  heard?: Record<string, number>;
  taskId?: string;
  origin?: Origin;
  /** What it is doing, in a few words. */
  note?: string;
  /** The tool call that it waits for. */
  step?: string;
  /** A step of it waits for the person's yes: the to-do that asks for it. */
  waitsOn?: string;
  /** For a colleague, in place of that: who is asked. */
  waitsFor?: string;
  engine?: string;
  /** The catalog's id. */
  model?: string;
  modelName?: string;
  effort?: string;
  temperature?: number;
  /** Whether this model takes one. */
  temperatureSent?: boolean;
  /** The part of split work that this turn is. */
  split?: Pick<SplitPart, 'id' | 'groupId' | 'idx' | 'title' | 'of'> & Pick<SplitGroup, 'parentRunId'>;
  /** The turn is over, and has left this running. */
  background?: boolean;
  /** The linked PC it runs on; absent on this one. */
  deviceId?: string;
  /** On a member's PC: it is the company's, which stops it for them in a chat of theirs. */
  ofCompany?: true;
}

/** The question to the person when the model they chose cannot run: may another do the work? */
export interface OtherModelOffer {
  agentId: string;
  /** The chat whose lines wait, when the model was picked for them alone. */
  conversationId?: string;
  /** The name of the model that would do it. */
  model: string;
}

/** Work that waits because nothing can run it now. */
export interface HeldWork {
  cause: HeldCause;
  why: string;
  taskIds: string[];
  until?: number;
  /** Of the model service that does not answer. */
  name?: string;
  /** The computer on which it should run, unless that is this PC. */
  host?: string;
  /** How many agents are at work. */
  count?: number;
  offer?: OtherModelOffer;
}

/** What a turn can leave open besides tasks: a line that got no answer, or all of it, for it failed. */
export type LeftOpen = 'answer' | 'failure';

/** An agent that is not working now, though it has something to do. */
export interface OpenWorkEntry {
  agentId: string;
  /** The tasks to which nothing else brings it back. All that it holds are in the list of tasks. */
  open: number;
  left?: LeftOpen;
  nextLookAt?: number;
  /** Since when. */
  stuck?: number;
  held?: HeldWork;
}
