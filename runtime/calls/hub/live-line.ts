import type { WhoseWords } from '../../visibility/whose-words.ts';
/** Something said or written in a running call, for what the agents are told. */
export interface LiveLine {
  /** Grows by one with each line of the call. */
  seq: number;
  at: number;
  who: 'person' | 'caller' | 'app' | 'voice' | 'agent';
  name: string;
  /** Of a member of the company other than the PC's owner. */
  personId?: string;
  /** Of a voice and an agent. */
  agentId?: string;
  text: string;
  /** Nobody's on what a voice or an agent says: it orders nothing. */
  whose: WhoseWords;
  /** On heard lines of somebody who has no name. */
  source?: string;
  /** On lines of a voice: how many words it said, and "all" or the end of what was heard of them. */
  words?: number;
  heard?: string;
}

const endChars = 60;

/** What a voice line's `heard` says after somebody spoke over it. */
export function heardPart(text: string, heardChars = text.length): string {
  if (heardChars >= text.length) return 'all';
  const part = text.slice(0, heardChars).trim();
  return part.length > endChars ? part.slice(-endChars).replace(/^\S*\s+/, '') : part;
}
