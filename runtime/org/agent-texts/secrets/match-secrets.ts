import { splitWords } from '../../../../common/text/fold-text.ts';
import { comparedText, foldForMatch, keywordsOf } from '../../../../common/text/keywords.ts';
import { stemWord } from '../../../../common/text/search-text.ts';
import type { Services } from '../../../services.ts';
import { keyTerms } from '../../../tasks/similar/key-terms.ts';
import { matchQuery } from '../../../tasks/similar/match-query.ts';
import { SimilarWorkIndex } from '../../../tasks/similar/similar-work-index.ts';
import { lookUp } from '../look-up.ts';
import { isSecretAskedFor, onlyHandles, readsForOthers, type SecretReader } from './asked-for.ts';
import { searchDocument } from './search-document.ts';
import { type SecretEntry, secretEntries } from './secret-entries.ts';

const maxKeywords = 48;
const fromFirstToLastLetter = /[\p{L}\p{N}](?:.*[\p{L}\p{N}])?/u;
const addressLike = /[\p{L}\p{N}][.@/:][\p{L}\p{N}]/u;
const namedId = /^[(["'“„‘]*(?:secret:\/\/)?([\p{L}\p{N}_-]{3,})[)\]"'”“’.:]*$/u;

interface SecretMatch {
  entry: SecretEntry;
  /** The searched text holds the id of the secret, or of one of its fields. */
  exact: boolean;
  /** How many of the text's terms it holds. */
  held: number;
  /** Its label, id or tags hold one of them. */
  named: boolean;
  /** From 0 to 1, by the word index. */
  score: number;
}

type Rank = (match: SecretMatch) => number;

const exactness: Rank = ({ exact }) => Number(exact);
const termsHeld: Rank = ({ held }) => held;
// Rounded, so that use decides between entries that fit about equally well.
const roughScore: Rank = ({ score }) => Math.round(score * 10);
const tieBreaks: Rank[] = [({ entry }) => entry.uses, ({ entry }) => entry.lastUsedAt ?? 0, ({ score }) => score];

/** An entry with its words, which are worked out once: each turn seeks among all entries. */
interface KnownEntry {
  entry: SecretEntry;
  /** Of these texts. */
  version: string;
  whole: FoldedText;
  names: FoldedText;
}

/** What a company's catalog held when it was last searched. */
interface Known {
  entries: readonly SecretEntry[];
  all: KnownEntry[];
  index: SimilarWorkIndex;
}

const knownOf = new WeakMap<Services, Known>();

/**
 * The catalog's entries that fit a text, best first. Without a text: all of them, the most used first. In a turn for others,
 * only those that it names, or that are of the `host`.
 */
export function matchSecrets(services: Services, reader: SecretReader, text: string, host?: string): SecretMatch[] {
  const matches = allMatches(services, text);
  if (!readsForOthers(services, reader)) return matches;
  return matches
    .filter(({ entry, exact }) => exact || isSecretAskedFor(entry, { text, host }))
    .map((match) => ({ ...match, entry: onlyHandles(match.entry) }));
}

function allMatches(services: Services, text: string): SecretMatch[] {
  const entries = secretEntries(services);
  if (!text.trim()) return ranked(entries.map((entry) => ({ entry, exact: false, held: 0, named: false, score: 0 })));

  const terms = queryTerms(text);
  const ids = namedIds(text);
  if (entries.length === 0 || (terms.length === 0 && ids.size === 0)) return [];
  const { all, index } = knownEntries(services, entries);
  const scores = lookUp(services, () => new Map(index.search(text, all.length).map(({ id, score }) => [id, score])));
  const matches = all.map(({ entry, whole, names }) => ({
    entry,
    exact: [entry, ...(entry.fields ?? [])].some(({ id }) => ids.has(id.toLowerCase())),
    held: heldTerms(terms, whole),
    named: heldTerms(terms, names) > 0,
    score: scores?.get(entry.id) ?? 0,
  }));
  const sure = matches.filter(({ exact, held }) => exact || held > 0);
  return ranked(sure.length > 0 ? sure : matches.filter(({ score }) => score > 0), exactness, termsHeld, roughScore);
}

/** The few entries that a text speaks of by name. */
export function namedSecrets(services: Services, reader: SecretReader, text: string, count = 3): SecretMatch[] {
  const matches = matchSecrets(services, reader, text).filter(({ exact, named }) => exact || named);
  return ranked(matches, exactness, roughScore, termsHeld).slice(0, count);
}

/** After a change this takes as long as a search, which does it otherwise: better in a round before. */
export function learnSecrets(services: Services): void {
  knownEntries(services, secretEntries(services));
}

function knownEntries(services: Services, entries: readonly SecretEntry[]): Known {
  const earlier = knownOf.get(services);
  if (earlier?.entries === entries) return earlier;
  const byId = new Map(earlier?.all.map((one) => [one.entry.id, one]));
  const all = entries.map((entry): KnownEntry => {
    const { title, description, body } = searchDocument(entry);
    const version = JSON.stringify([title, description, body, entry.tags]);
    const kept = byId.get(entry.id);
    if (kept?.version === version) return { ...kept, entry };
    const whole = foldedText([title, description, body].join('\n'));
    return { entry, version, whole, names: foldedText([title, ...(entry.tags ?? [])].join('\n')) };
  });
  const index = earlier?.index ?? new SimilarWorkIndex();
  lookUp(services, () =>
    index.sync(all.map(({ entry, version }) => ({ id: entry.id, version, text: () => searchDocument(entry) }))),
  );
  const known = { entries, all, index };
  knownOf.set(services, known);
  return known;
}

/** Highest first by each rank in turn. */
function ranked(matches: SecretMatch[], ...ranks: Rank[]): SecretMatch[] {
  const all = [...ranks, ...tieBreaks];
  return matches.sort(
    (a, b) => all.map((rank) => rank(b) - rank(a)).find(Boolean) ?? a.entry.label.localeCompare(b.entry.label),
  );
}

/** A text holds a phrase anywhere, a word as a whole, and a prefix term when one of its words has one of the starts. */
type QueryTerm = { phrase: string } | { word: string } | { starts: string[] };

function queryTerms(text: string): QueryTerm[] {
  const phrases = new Set<string>();
  const plain: string[] = [];
  for (const word of text.split(/\s+/)) {
    const bare = fromFirstToLastLetter.exec(foldForMatch(word))?.[0] ?? '';
    if (addressLike.test(bare) && !bare.startsWith('secret:')) phrases.add(bare);
    else plain.push(word);
  }
  const terms = [...Array.from(phrases, (phrase) => ({ phrase })), ...boundedKeywords(plain.join(' ')).map(wordTerm)];
  return terms.length > 0 ? terms : singleLetters(text).map((word) => ({ word }));
}

/** In lower case. */
function namedIds(text: string): Set<string> {
  const pieces = text.toLowerCase().split(/[\s,;]+/);
  return new Set(pieces.flatMap((piece) => namedId.exec(piece)?.[1] ?? []));
}

/** A text as terms are sought in it. */
interface FoldedText {
  folded: string;
  words: string[];
}

function foldedText(text: string): FoldedText {
  return { folded: foldForMatch(text), words: splitWords(comparedText(text)) };
}

/** How many of the terms a text holds. */
function heldTerms(terms: readonly QueryTerm[], { folded, words }: FoldedText): number {
  return terms.filter((term) => {
    if ('phrase' in term) return folded.includes(term.phrase);
    if ('word' in term) return words.includes(term.word);
    return words.some((word) => term.starts.some((start) => word.startsWith(start)));
  }).length;
}

function boundedKeywords(text: string): string[] {
  const keywords = keywordsOf(text);
  return keywords.length > maxKeywords ? keyTerms(text, maxKeywords) : keywords;
}

function wordTerm(word: string): QueryTerm {
  if (word.length < 3 || /^\d+$/.test(word)) return { word };
  return { starts: [word, stemWord(word), ...matchQuery(word).added] };
}

/** For names such as "X". */
function singleLetters(text: string): string[] {
  return [...new Set(splitWords(foldForMatch(text)))].filter((word) => /^[^ai]$/u.test(word));
}
