import { oneLine } from './cut-text.ts';
import { splitWords } from './fold-text.ts';
import { indexText } from './unparted-words.ts';

const maxQueryWords = 12;
const spelledOut: Record<string, string> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };
const stopWords = new Set(
  splitWords(`
    der die das den dem des ein eine einen einem einer und oder aber ist sind war mit fuer von auf aus bei nach
    wie was wer wo ich du er sie es wir ihr mich mir dich dir uns zu im in am an ja ok okay yes nicht noch auch
    so dann mal bitte kannst koennen kann soll sollst
    the a an and or but is are was with for of on at to in it this that what how who i you we me my your please
    can could`),
);

/** The matching fold spells umlauts out: "Äpfel" is "aepfel". */
export function foldForMatch(text: string): string {
  const spelled = text
    .normalize('NFC')
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => spelledOut[letter] ?? letter);
  return oneLine(spelled.normalize('NFKD').replace(/[\u0300-\u036f]/g, ''));
}

export function keywordsOf(text: string): string[] {
  return [...new Set(splitWords(foldForMatch(text)))].filter((word) => word.length >= 2 && !stopWords.has(word));
}

/** An FTS5 query for all or any of the text's keywords. */
export function keywordQuery(text: string, mode: 'all' | 'any'): string | undefined {
  const terms = keywordsOf(text)
    .slice(0, maxQueryWords)
    .map((word) => `"${indexText(word)}"*`);
  return terms.join(mode === 'all' ? ' ' : ' OR ') || undefined;
}
