import { keepNewest } from '../../../common/keep-newest.ts';
import { justSplit, rebuiltContextHeadings } from '../../org/agent-texts/lines/escape-lines.ts';

const maxLines = 200;
const maxKeys = 50;

const { record, missed, news } = rebuiltContextHeadings;
const historyBlock = new RegExp(`^(?:${record}|${missed})$.*?(?:^${news}$|(?!.))`, 'ms');
const numberedStamp = /^\[([^\]]* #\d+)(?: · [^\]]*)?\]/;
const namedStamp = /^\[[^\]]{1,40}\] (?:([^:]+):|· )/;
const stampedTime = /^\[[^\]]*?(\d{1,2}:\d\d)\]\s*/;
const willComeAgain = [
  '(still writing…)',
  '(Text extraction is still running; the text follows in a later turn.)',
  '(Transcription is still running; the transcript follows in a later turn.)',
];

interface FreshInput {
  text: string;
  /** Some of the lines are unfinished, so the next turn is sent all of them again. */
  held: boolean;
}

/** The input lines that a session has answered already. */
export class ReceivedLines {
  readonly #byKey = new Map<string, Set<string>>();

  fresh(key: string, input: string): FreshInput {
    const lines = othersLines(input);
    const present = new Set(lines.map(normalized));
    const stored = this.#byKey.get(key) ?? new Set();
    for (const line of stored) if (!present.has(line)) stored.delete(line);
    const fresh = lines.filter((line) => !stored.has(normalized(line)));
    return {
      text: fresh.join('\n').trim(),
      held: lines.some((line) => willComeAgain.some((mark) => line.includes(mark))),
    };
  }

  add(key: string, text: string): void {
    const lines = new Set([...(this.#byKey.get(key) ?? []), ...text.split('\n').map(normalized).filter(Boolean)]);
    this.#byKey.delete(key);
    this.#byKey.set(key, new Set([...lines].slice(-maxLines)));
    keepNewest(this.#byKey, maxKeys);
  }

  forget(key: string): void {
    this.#byKey.delete(key);
  }
}

/** The lines of a turn's input that are new, and not the agent's own. A part's brief is its task, though its own words. */
export function othersLines(input: string): string[] {
  let own = false;
  return input
    .replace(historyBlock, '')
    .split('\n')
    .filter((line) => {
      if (opensBrief(line)) return (own = false);
      own = opensOwnLine(line) ?? own;
      return !own && !line.startsWith('Asked: ');
    });
}

function opensBrief(line: string): boolean {
  return namedStamp.test(line) && line.includes(` (me): ${justSplit}`);
}

/** Nothing for a line that goes on with the chat line before it. */
function opensOwnLine(line: string): boolean | undefined {
  const stamp = numberedStamp.exec(line)?.[1];
  if (stamp) return / \(me\)(?: \(quiet\))? · /.test(stamp);
  const named = namedStamp.exec(line);
  return named ? named[1]?.endsWith(' (me)') === true : undefined;
}

function normalized(line: string): string {
  return line.trim().replace(stampedTime, '[$1] ');
}
