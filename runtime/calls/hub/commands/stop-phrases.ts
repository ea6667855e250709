import { phraseWords, type SpeechToken } from './speech-tokens.ts';

export const hardStops = new Set(['stop', 'stopp']);
export const leadIns = new Set(['nein', 'nee', 'no', 'bitte', 'please']);
const fillers = new Set([...leadIns, 'okay', 'ok', 'jetzt', 'now']);
const afterWords = new Set(['damit', 'bitte', 'please', 'jetzt', 'now', 'mal']);
const innerFillers = new Set(['bitte', 'jetzt', 'mal', 'endlich', 'please']);
const conditions = new Set(['wenn', 'falls', 'sobald', 'if', 'when', 'once', 'unless']);
const objects = new Set(['it', 'that']);
const onlyWait = 'hold on';

/** The stop words of one call, those of several words apart. */
export class StopPhrases {
  readonly single: ReadonlySet<string>;
  readonly #long: readonly string[][];

  constructor(phrases: readonly string[]) {
    const all = phrases.map(phraseWords).filter((words) => words.length > 0);
    this.single = new Set(all.flatMap((words) => (words.length === 1 ? words : [])));
    this.#long = all.filter((words) => words.length > 1);
  }

  /** The words are stop phrases and nothing that matters besides. */
  areAll(words: readonly string[], accepts: (phrase: string) => boolean = () => true): boolean {
    let isStop = false;
    let hasPhrase = false;
    for (let at = 0; at < words.length; ) {
      const phrase = this.#at(words, at);
      if (phrase) {
        hasPhrase = true;
        isStop ||= accepts(phrase.text);
        at += phrase.length;
        if (hardStops.has(phrase.text) && objects.has(words[at] ?? '')) at++;
      } else if (fillers.has(words[at] ?? '') || (hasPhrase && afterWords.has(words[at] ?? ''))) at++;
      else return false;
    }
    return isStop;
  }

  /** One clause of a longer sentence is a stop of its own: "nein, hör auf". Not "if it gets loud, stop". */
  hasStopClause(tokens: readonly SpeechToken[]): boolean {
    const accepts = (phrase: string) => (phrase.includes(' ') ? phrase !== onlyWait : hardStops.has(phrase));
    const clauses = spokenClauses(tokens);
    return clauses.some(({ words, isJoined }, at) => {
      if (!this.areAll(words, accepts)) return false;
      const before = isJoined ? (clauses[at - 1]?.words.slice(0, 2) ?? []) : [];
      const next = clauses[at + 1];
      const after = next?.isJoined ? next.words.slice(0, 1) : [];
      return ![...before, ...after].some((word) => conditions.has(word));
    });
  }

  #at(words: readonly string[], start: number): { text: string; length: number } | undefined {
    for (const phrase of this.#long) {
      const length = phraseLength(phrase, words, start);
      if (length) return { text: phrase.join(' '), length };
    }
    const word = words[start] ?? '';
    return this.single.has(word) ? { text: word, length: 1 } : undefined;
  }
}

/** How many words the phrase takes there, with small words in between. */
function phraseLength(phrase: readonly string[], words: readonly string[], start: number): number | undefined {
  let at = start;
  for (const [index, word] of phrase.entries()) {
    while (index > 0 && words[at] !== word && innerFillers.has(words[at] ?? '')) at++;
    if (words[at] !== word) return undefined;
    at++;
  }
  return at - start;
}

interface Clause {
  words: string[];
  /** The clause before it ended at a comma or the like. */
  isJoined: boolean;
}

function spokenClauses(tokens: readonly SpeechToken[]): Clause[] {
  const clauses: Clause[] = [];
  let words: string[] = [];
  let isJoined = false;
  const close = (joinsNext: boolean) => {
    if (words.length > 0) clauses.push({ words, isJoined });
    words = [];
    isJoined = joinsNext;
  };
  for (const [at, { word, mark, end }] of tokens.entries()) {
    const isNegation =
      word === 'nein' || word === 'nee' || (word === 'no' && (at === 0 || mark || tokens[at - 1]?.mark === true));
    if (isNegation) close(false);
    else {
      words.push(word);
      if (mark || at === tokens.length - 1) close(mark && !end);
    }
  }
  return clauses;
}
