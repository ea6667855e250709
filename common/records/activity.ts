import type { Origin } from '../origin.ts';
import type { SplitGroup, SplitPart } from './split.ts';

/** A running turn, as the pages show it. */
export interface LiveActivity {
  agentId: string;
  runId: string;
  startedAt: number;
  conversationId?: string;
  /** The chats it works in. */
  chats?: string[];
  taskId?: string;
  origin?: Origin;
  /** What it is doing, in a few words. */
  note?: string;
  /** The tool call that it waits for. */
  step?: string;
  /** A step of it waits for the person's yes: the to-do that asks for it. */
  waitsOn?: string;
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
}

/** The question to the person when the model they chose cannot run: may another do the work? */
export interface OtherModelOffer {
  agentId: string;
  /** The chat whose lines wait, when the model was picked for them alone. */
  conversationId?: string;
  /** The name of the model that would do it. */
  model: string;
}

/** Work that waits because no model account can run it now. */
export interface HeldWork {
  why: string;
  taskIds: string[];
  until?: number;
  /** Only paid use could run it. */
  paid?: boolean;
  /** The model is slow or overloaded. */
  busy?: boolean;
  /** The local model server that is not running, by name. */
  notRunning?: string;
  /** The account whose key its provider refuses, by name. */
  keyRefused?: string;
  offer?: OtherModelOffer;
}

/** An agent that is not working now, though it has something to do. */
export interface OpenWorkEntry {
  agentId: string;
  open: number;
  nextLookAt?: number;
  /** Since when. */
  stuck?: number;
  held?: HeldWork;
}
