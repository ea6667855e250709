import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import type { Route } from '../../../common/records/route.ts';
import type { TurnReader } from '../../turns/reader/turn-reader.ts';
import type { Reader } from '../../visibility/readers.ts';

/** A named piece of a system prompt: Markdown whose first line is as a rule its heading. */
export interface SystemSection {
  name: string;
  text: string;
  /** A volatile section that could not be written this turn: its text is empty, and it is neither new nor gone. */
  failed?: true;
}

/** Whom the stable half is written for. */
export interface StableRequest {
  agent: Agent;
  mode: Mode;
  route: Pick<Route, 'engine' | 'modelId'>;
  /** The tools that a kept session began with; without it, those the engine would be offered now. */
  direct?: readonly string[];
  /** Whoever comes to read what the turn says: no section tells more of the company than they see on their page. */
  reader: Reader;
}

export interface PromptRequest extends StableRequest {
  reader: TurnReader;
  route: Pick<Route, 'engine' | 'modelId' | 'effort'>;
  conversationId?: string;
  taskId?: string;
  /** Whose context it opens (`common/threads.ts`). */
  thread: string;
  /** Who hears the turn's closing text, in the agent's words. */
  hearers?: string;
  /** The folder into which a turn for others than the owner puts new files without asking. */
  newFiles?: string;
  /** The turn that it is for: its people may not hear of every note. */
  runId?: string;
  /** What the agent and its space keep in the memory is not for them. */
  withoutNotes?: boolean;
}

export interface Prompt {
  /** The same byte for byte until one of its sources changes, so that providers can cache it. */
  stable: string;
  stableSections: SystemSection[];
  volatile: string;
  /** The volatile sections, the failed ones included. */
  sections: SystemSection[];
}

export function joinSections(sections: readonly SystemSection[]): string {
  return sections.flatMap(({ text }) => text || []).join('\n\n');
}
