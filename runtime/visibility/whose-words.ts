// Whose words set an agent to work: its turn has the rights of the least of them. Whatever wakes an agent names them, and
// a value is only made here, from what is known of the source. None is empty: nobody has a script's rights.
import { dropUndefined } from '../../common/columns.ts';
import { humanId } from '../../common/ids.ts';
import { asNumber, asObjects, asText } from '../../common/json.ts';
import { isColleague, scriptId } from './colleague-ids.ts';

/** Somebody whose words woke the agent. */
export interface WokenBy {
  /** The owner stands here too when a line of theirs did. */
  id: string;
  /** Of their newest line that did, in the wake's chat. Once the agent has read it, it orders nothing more. */
  seq?: number;
  /** On the owner's words: the line of a turn for others that they answered, whose wish goes along. */
  answers?: string;
}

declare const sourced: unique symbol;
export type WhoseWords = readonly WokenBy[] & { readonly [sourced]: true };

const most = 200;
const maxId = 200;

function made(words: readonly WokenBy[]): WhoseWords {
  return (words.length > 0 ? words : [{ id: scriptId }]) as WhoseWords;
}

/** What the person presses or has set, and what the app does for the company by itself, in its own words alone. */
export const ownersWords = made([{ id: humanId }]);

export const nobodysWords = made([]);

/** Of a record that names the colleagues it is for, and nobody where it is the owner's. */
export function wordsFor(colleagues: readonly string[], seq?: number): WhoseWords {
  const people = colleagues.length > 0 ? [...new Set(colleagues)] : [humanId];
  return made(people.map((id) => (seq === undefined ? { id } : { id, seq })));
}

/** The owner's, who had been asked by turns for others: by these lines. */
export function ownersAnswers(lines: readonly string[], seq?: number): WhoseWords {
  if (lines.length === 0) return wordsFor([], seq);
  return made(lines.map((answers) => (seq === undefined ? { id: humanId, answers } : { id: humanId, seq, answers })));
}

/** Of what an agent wrote down in a turn. */
export function wordsOfRecord({ behind = [], answers = [] }: { behind?: string[]; answers?: string[] }): WhoseWords {
  return behind.length > 0 ? wordsFor(behind) : ownersAnswers([...new Set(answers)]);
}

/** Each once with their newest line, and once more when something else of theirs woke the agent too. */
export function joinedWords(...all: readonly [WhoseWords, ...WhoseWords[]]): WhoseWords {
  const joined = new Map<string, WokenBy>();
  for (const one of all.flat()) {
    const key = JSON.stringify([one.id, one.seq === undefined, one.answers]);
    const known = joined.get(key);
    // Most lines are the owner's, who may do everything: another of these need not be written.
    const isNewer = one.id !== humanId && (known?.seq ?? 0) < (one.seq ?? 0);
    if (!known || isNewer) joined.set(key, one);
  }
  return made([...joined.values()]);
}

/** Lines of different people are different matters. What is no line's goes with all of them. */
export function mattersIn(words: WhoseWords): WhoseWords[] {
  if (words.some(({ seq }) => seq === undefined)) return [words];
  const seqs = new Set(words.map(({ id, seq }) => (isColleague(id) ? seq : 0)));
  const said = [...seqs].map((at) => made(words.filter(({ id, seq }) => (isColleague(id) ? seq : 0) === at)));
  const matters = new Map<string, WhoseWords>();
  for (const one of said) {
    const key = colleaguesIn(one).join(' ');
    matters.set(key, joinedWords(matters.get(key) ?? one, one));
  }
  return [...matters.values()];
}

/** For what the agent does later: it may have read their lines by then. */
export function lastingWords(words: WhoseWords): WhoseWords {
  return joinedWords(made(words.map(({ id, answers }) => (answers ? { id, answers } : { id }))));
}

/** Nobody when all are the owner's. */
export function colleaguesIn(words: WhoseWords): string[] {
  return [...new Set(words.map(({ id }) => id).filter(isColleague))].sort();
}

/** The lines of turns for others that the owner answered with them. */
export function answersIn(words: WhoseWords): string[] {
  return words.flatMap(({ answers }) => answers ?? []);
}

/**
 * As another PC sent them; nothing when an older version left them out. Each PC counts a chat's lines by itself: a line that
 * woke the agent there is one that it has still to read here.
 */
export function sentWords(value: unknown): WhoseWords | undefined {
  const words = storedWords(value);
  return words && made(words.map((one) => (one.seq === undefined ? one : { ...one, seq: Number.MAX_SAFE_INTEGER })));
}

/** As they were stored; nothing when an older version left them out. */
export function storedWords(value: unknown): WhoseWords | undefined {
  const words = asObjects(value)
    .slice(0, most)
    .flatMap(({ id, seq, answers }) => {
      const known = asText(id).slice(0, maxId);
      const asked = asText(answers).slice(0, maxId) || undefined;
      return known ? [dropUndefined<WokenBy>({ id: known, seq: asNumber(seq), answers: asked })] : [];
    });
  return words.length > 0 ? made(words) : undefined;
}
