import { type ImapValue, parseImapList } from './parse-list.ts';
import type { ImapChunk } from './read-response.ts';

/** A response code, such as "UIDVALIDITY 7", and the words behind it. */
interface StatusText {
  code?: string;
  text: string;
}

export interface UntaggedResponse extends Partial<StatusText> {
  kind: 'untagged';
  /** In capitals; empty for a line that cannot be read. */
  type: string;
  /** The number in "* 3 EXISTS". */
  num?: number;
  values: ImapValue[];
}

export interface TaggedResponse extends StatusText {
  kind: 'tagged';
  tag: string;
  status: string;
}

export type ImapResponse = { kind: 'cont'; text: string } | UntaggedResponse | TaggedResponse;

const statusWords = ['OK', 'NO', 'BAD', 'BYE', 'PREAUTH'];
const wordLists = ['CAPABILITY', 'ENABLED'];

export function classifyResponse(chunks: readonly ImapChunk[]): ImapResponse {
  const line = String(chunks[0] ?? '');
  if (line.startsWith('+')) return { kind: 'cont', text: line.slice(1).trim() };
  if (line.startsWith('* ')) return untagged(line, chunks);
  const [, tag = '', status = 'BAD', rest = ''] = /^(\S+) (OK|NO|BAD)(?: (.*))?$/is.exec(line) ?? [];
  return { kind: 'tagged', tag: tag || firstWord(line), status: status.toUpperCase(), ...statusText(rest) };
}

function firstWord(text: string): string {
  return /^\S*/.exec(text)?.[0] ?? '';
}

function untagged(line: string, chunks: readonly ImapChunk[]): UntaggedResponse {
  const [start = '', num, word = ''] = /^\* (?:(\d+) )?([A-Z0-9.-]+)(?= |$)/i.exec(line) ?? [];
  const response: UntaggedResponse = { kind: 'untagged', type: word.toUpperCase(), values: [] };
  if (!word) return response;
  if (num) response.num = Number(num);
  else if (statusWords.includes(response.type)) return { ...response, ...statusText(line.slice(start.length + 1)) };
  const values = wordLists.includes(response.type)
    ? line.slice(start.length).split(' ').filter(Boolean)
    : parseImapList(chunks, start.length);
  return { ...response, values };
}

function statusText(rest: string): StatusText {
  const end = rest.startsWith('[') ? rest.indexOf(']') : -1;
  return end < 0 ? { text: rest } : { code: rest.slice(1, end), text: rest.slice(end + 1).trim() };
}
