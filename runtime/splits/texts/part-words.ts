import { asText } from '../../../common/json.ts';
import type { RunItem } from '../../../common/records/run.ts';
import type { SplitPart, SplitPartView } from '../../../common/records/split.ts';
import { brief, cutText, oneLine } from '../../../common/text/cut-text.ts';
import { parseChatBlocks } from '../../org/chat-blocks/parse-chat-blocks.ts';
import type { Services } from '../../services.ts';

const shortChars = 200;
const shortSentence = 100;

/** What a part said once, between its steps. */
export interface PartLine {
  splitId: string;
  groupId: string;
  idx: number;
  title: string;
  text: string;
  at: number;
  seq: number;
}

/** What these parts have said since a time, in their newest runs. */
export function partLines({ runs }: Pick<Services, 'runs'>, parts: readonly SplitPartView[], since = 0): PartLine[] {
  const partOf = new Map(parts.flatMap((part) => (part.run ? [[part.run.id, part] as const] : [])));
  return runs.updates([...partOf.keys()], since).flatMap((item) => {
    const part = partOf.get(item.runId);
    return (part && partLine(part, item)) ?? [];
  });
}

/** Nothing for words that say nothing outside the blocks for chats. */
export function partLine(
  { id, groupId, idx, title }: Pick<SplitPart, 'id' | 'groupId' | 'idx' | 'title'>,
  { data, createdAt, seq }: RunItem,
): PartLine | undefined {
  const text = shortForm(asText(data.text));
  return text ? { splitId: id, groupId, idx, title, text, at: createdAt, seq } : undefined;
}

export function lineText({ idx, title, text }: PartLine): string {
  return `- #${idx} “${brief(title, 40)}”: ${text}`;
}

/** The first sentence; two when the first is short. */
export function shortForm(said: string): string {
  const text = oneLine(parseChatBlocks(said, { final: true }).rest.replace(/\*\*|`/g, ''));
  const first = firstSentence(text);
  const second = first.length < shortSentence ? firstSentence(text.slice(first.length).replace(/^[.!?\s]+/, '')) : '';
  if (!second) return cutText(first.replace(/\.$/, ''), shortChars);
  return cutText(`${first} ${second.replace(/\.$/, '')}`, shortChars);
}

function firstSentence(text: string): string {
  return /^.*?[.!?](?=\s|$)/.exec(text)?.[0] ?? text;
}

/** The newest lines of each part that fit, in the order of time; at most `perPart` of one. */
export function pickLines(
  lines: readonly PartLine[],
  budget: number,
  perPart: number,
): { shown: PartLine[]; left: number } {
  const byPart = new Map<string, PartLine[]>();
  for (const line of lines.toSorted((a, b) => -inTime(a, b))) {
    byPart.set(line.splitId, [...(byPart.get(line.splitId) ?? []), line]);
  }
  const shown: PartLine[] = [];
  let room = budget;
  for (let round = 0; round < perPart; round++) {
    for (const line of [...byPart.values()].flatMap((own) => own[round] ?? [])) {
      const length = lineText(line).length + 1;
      if (length > room) continue;
      room -= length;
      shown.push(line);
    }
  }
  return { shown: shown.sort(inTime), left: lines.length - shown.length };
}

function inTime(a: PartLine, b: PartLine): number {
  return a.at - b.at || a.seq - b.seq;
}
