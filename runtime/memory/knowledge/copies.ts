import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { splitWords } from '../../../common/text/fold-text.ts';
import { comparedText, keywordsOf } from '../../../common/text/keywords.ts';
import { tellsLike } from '../../../common/text/unparted-words.ts';
import { asLines } from '../../../common/text/wording.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import { isNotePath, notePath } from '../../storage/memory-paths.ts';
import { idLikeTokens } from '../../tasks/similar/match-query.ts';
import { mentionsAnyId } from '../words/text-similarity.ts';

// How the copies of an item are known among other texts, given all its versions.

const fewestTellingWords = 3;
const maxIds = 8;
const maxWords = 40;
const maxTwins = 40;
const manyWords = 6;
const shareOfMany = 0.6;

/** All that tells the copies of an item. */
export interface KnownCopies extends ForgetPrint {
  /** Of each version by itself. */
  versions: ForgetPrint[];
  names: string[];
  twins: Twin[];
}

/** A note that stays and says nearly the same of something else: the words that only one of the two has. */
export interface Twin {
  /** "Ida" */
  forgotten: string[];
  /** "Max" */
  stays: string[];
}

/** `others`: notes that stay. */
export function* copiesOf(versions: readonly KnowledgeItem[], others: readonly KnowledgeItem[]): Turns<KnownCopies> {
  // A copy holds one version. Measured only against the words of all, that of a rewritten note would stay.
  const single = versions.map((version) => printOf([version])).filter(isTelling);
  const ids = new Set(versions.map(({ id, supersedes = id }) => supersedes));
  const known = {
    ...printOf(versions),
    versions: single,
    names: [...ids].filter(isNotePath).flatMap(namesOf),
    twins: [] as Twin[],
  };
  const words = tellingWords(versions);
  const isAlike = copyTest(known);
  for (const other of others) {
    yield;
    if (known.twins.length >= maxTwins) break;
    if (!isAlike(asLines([other.title, other.body])) && !isExcerpt(other.body, versions, known)) continue;
    const own = tellingWords([other]);
    const twin = { forgotten: lacking(words, own), stays: lacking(own, words) };
    if (twin.forgotten.length > 0 && twin.stays.length > 0) known.twins.push(twin);
  }
  return known;
}

function tellingWords(items: readonly KnowledgeItem[]): string[] {
  return keywordsOf(items.flatMap(({ title, body }) => [title, body]).join('\n')).filter((word) => !/^\d+$/.test(word));
}

function lacking(words: readonly string[], others: readonly string[]): string[] {
  const known = new Set(others);
  return words.filter((word) => !known.has(word)).slice(0, maxWords);
}

/** A text is a copy when it holds most words of a version and is not about a twin, or names the note. */
export function copyTest(known: KnownCopies): (text: string) => boolean {
  const prints = [known, ...known.versions];
  return (text) =>
    (matchesPrint(text, prints) && !isOfTwin(text, known)) || known.names.some((name) => text.includes(name));
}

/**
 * A quick look before `copyTest`, for a text in its stored form. Words are sought anywhere in it, also within others, so it
 * passes whatever that test would.
 */
export function mayBeCopyTest(known: KnownCopies): (stored: string) => boolean {
  const wholes = [...[known, ...known.versions].flatMap(({ ids }) => ids), ...known.names].map(keyWordsWithin);
  const prints = [known, ...known.versions].map(({ words }) => ({
    words: [...words].sort((a, b) => b.length - a.length),
    mayLack: words.length - fewestFound(words.length),
  }));
  return (stored) => {
    const text = isPlain(stored) ? stored.toLowerCase() : comparedText(stored);
    const isMissing = (word: string) => !text.includes(word);
    return wholes.some((words) => !words.some(isMissing)) || prints.some((print) => holdsEnough(print, isMissing));
  };
}

function holdsEnough(
  { words, mayLack }: { words: string[]; mayLack: number },
  isMissing: (word: string) => boolean,
): boolean {
  let lacks = 0;
  return words.length > 0 && words.every((word) => !isMissing(word) || ++lacks <= mayLack);
}

function keyWordsWithin(text: string): string[] {
  return splitWords(comparedText(text)).sort((a, b) => b.length - a.length);
}

/** Folding it changes no more than its capitals. */
function isPlain(text: string): boolean {
  return /^[\x00-\x7f]*$/.test(text);
}

function isOfTwin(text: string, { twins }: KnownCopies): boolean {
  if (twins.length === 0) return false;
  const held = new Set(keywordsOf(text));
  const holds = (word: string) => held.has(word);
  return twins.some(({ forgotten, stays }) => stays.some(holds) && !forgotten.some(holds));
}

/** For a line of keywords, which is too short to hold most of a note: most of its own words stand in a version. */
export function isExcerpt(line: string, versions: readonly KnowledgeItem[], known: KnownCopies): boolean {
  const print = { ...forgetPrint([line]), ids: [] };
  const holds = ({ title, description, body }: KnowledgeItem) =>
    matchesPrint(asLines([title, description, body]), [print]);
  return isTelling(print) && versions.some(holds) && !isOfTwin(line, known);
}

/** Lists, search hits and the prompt show only a note's description or beginning, beside its path or id. */
function namesOf(id: string): string[] {
  // A note at the top has a bare name, which any other file may have too.
  return id.includes(':') ? [id, notePath(id)] : [`note:${id}`, `memory/${id}`, `memory.read ${id}`, `\n${id} – `];
}

function printOf(items: readonly KnowledgeItem[]): ForgetPrint {
  return forgetPrint(items.flatMap(({ title, body }) => [title, body]));
}

function isTelling({ words }: ForgetPrint): boolean {
  return words.length >= fewestTellingWords;
}

/** Enough of a forgotten text to know its copies by. */
export interface ForgetPrint {
  ids: string[];
  words: string[];
}

function forgetPrint(texts: readonly string[]): ForgetPrint {
  const words = keywordsOf(texts.join('\n')).filter((word) => tellsLike(4, word) && !/^\d+$/.test(word));
  return { ids: [...new Set(texts.flatMap(idLikeTokens))].slice(0, maxIds), words: words.slice(0, maxWords) };
}

function matchesPrint(text: string, prints: readonly ForgetPrint[]): boolean {
  if (mentionsAnyId([...new Set(prints.flatMap(({ ids }) => ids))], text)) return true;
  const held = new Set(keywordsOf(text));
  return prints.some(({ words }) => {
    const found = words.filter((word) => held.has(word)).length;
    return found > 0 && found >= fewestFound(words.length);
  });
}

/** Of so many words of a print, a copy holds at least these. */
function fewestFound(words: number): number {
  return words >= manyWords ? Math.ceil(words * shareOfMany) : words;
}
