import { brief, countOf, oneLine } from '../../../common/text/cut-text.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';

/** Something said or written in a running call, as the hub keeps it. */
export interface LineInCall {
  /** Grows by one with each line of the call. */
  seq: number;
  at: number;
  who: 'person' | 'caller' | 'app' | 'voice' | 'agent';
  name: string;
  /** In the chat. A voice that speaks past the runtime doesn't tell it. */
  messageId?: string;
  agentId?: string;
  /** Of a colleague who spoke. */
  personId?: string;
  text: string;
  /** Nobody's on what a voice or an agent says: it orders nothing. */
  whose: WhoseWords;
  /** Of what was heard from somebody without a name of their own. */
  source?: string;
  /** On a voice's line: its words, and "all" or the end of what was heard of them. */
  words?: number;
  heard?: string;
}

/** Who reads about the call. */
export interface CallReader {
  person: string;
  /** The agent's own; empty when no agent reads. */
  selfName: string;
  /** Somebody other than the person is on the line. */
  outside: boolean;
}

type Said = Omit<LineInCall, 'seq' | 'at' | 'whose'>;

export function callLineText(line: Said, { person, selfName, outside }: CallReader): string {
  const { who, source = '', text } = line;
  const name = oneLine(line.name);
  const isMine = name === selfName;
  const said = inQuotes(text);
  switch (who) {
    case 'person':
      return `${name || person}${source === 'person' ? ' (through the Audio Port)' : ''}: ${said}`;
    case 'caller':
      return `The caller said: ${said}`;
    case 'app':
      return `Audio from ${source.startsWith('app:') ? oneLine(source.slice('app:'.length)) : name}: ${said}`;
    case 'voice':
      return `${isMine ? 'My voice' : `${name}'s voice`} (${heardText(line, outside ? 'the other side' : person)}): ${said}`;
    case 'agent':
      return `${isMine ? 'I' : name} posted: ${said}`;
  }
}

function heardText({ text, words = wordCount(text), heard = 'all' }: Said, hearer: string): string {
  if (heard === '') return 'nobody heard it, it only stands in the chat';
  const part = heard === 'all' ? 'heard all' : `heard up to '…${brief(heard, 60)}'`;
  return `${countOf(words, 'word')} – ${hearer} ${part}`;
}

export function wordCount(text: string): number {
  return text.split(/\s+/).filter(Boolean).length;
}

export function tokensOf(text: string): number {
  return Math.ceil(text.length / 4);
}

/** The newest lines that fit, the oldest first and at least one, and how many earlier ones are left out. */
export function fitCallLines(
  lines: readonly Said[],
  reader: CallReader,
  budget: number,
): { texts: string[]; collapsed: number } {
  const texts: string[] = [];
  let spent = 0;
  for (const line of lines.toReversed()) {
    const text = `  ${callLineText(line, reader)}`;
    spent += tokensOf(text) + 1;
    if (texts.length > 0 && spent > budget) break;
    texts.unshift(text);
  }
  return { texts, collapsed: lines.length - texts.length };
}
