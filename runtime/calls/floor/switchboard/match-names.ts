import { soundKey } from '../../../../common/dictation/sound-key.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';

/** Common words that sound like names. */
const noNames = new Set(
  (
    'aber alle also auch bitte dann dass denn doch eine einen eben gerade hallo hier immer jetzt kann klar klare kurz ' +
    'mach machen mal mehr mein meine nein nicht noch oder schon sein sind stop stopp super und weil weiter wenn wer wie ' +
    'will wir zum about and can clear from have here just like make more need now okay please that then there this what ' +
    'when with yes your alias nine mine line mira'
  ).split(' '),
);

/** Speech models write names as they like. The ids of the agents that the sentence names, the first one first. */
export function matchAgentNames(sentence: string, agents: readonly { id: string; name: string }[]): string[] {
  const words = sentence.match(/\p{L}[\p{L}'’-]*/gu) ?? [];
  const matched = new Set<string>();
  for (const word of words.map(foldWord)) {
    for (const { id, name } of agents) {
      const first = fold(name).trim().split(/\s+/)[0] ?? '';
      if (first && isSameName(word, first)) matched.add(id);
    }
  }
  return [...matched];
}

const toAll = /(?<!\p{L})(?:ihr alle|all of you|you all)(?!\p{L})/iu;
/** "Hi everyone, …", and not "everyone knows that". */
const allApart =
  /(?:^|[,.!?;:–—]|(?<!\p{L})(?:hi|hey|hello|hallo|okay|ok|an))\s*(?:alle|allesamt|everyone|everybody)\s*(?:[,.!?;:–—]|$)/iu;

/** The sentence is for everybody in the call. */
export function addressesEveryone(sentence: string): boolean {
  return toAll.test(sentence) || allApart.test(sentence);
}

function isSameName(word: string, name: string): boolean {
  if (word === name) return true;
  // "An" sounds like Ann.
  if (name.length <= 2 || word.length <= 2 || noNames.has(word)) return false;
  const isLong = word.length >= 5 && name.length >= 5;
  const [key, nameKey] = [soundKey(word), soundKey(name)];
  return (isLong && isOneEditAway(word, name)) || (key !== '' && key === nameKey);
}

function isOneEditAway(left: string, right: string): boolean {
  const [short, long] = left.length <= right.length ? [left, right] : [right, left];
  let at = 0;
  while (at < short.length && short[at] === long[at]) at++;
  return short.slice(at + (short.length === long.length ? 1 : 0)) === long.slice(at + 1);
}

function fold(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
}

/** Without the mark of a genitive: "Ben's". */
function foldWord(word: string): string {
  return withoutEnd(fold(word), /['’-]/).replace(/['’]s$/, '');
}
