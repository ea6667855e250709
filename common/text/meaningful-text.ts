import { splitWords } from './fold-text.ts';
import { foldForMatch } from './keywords.ts';

const minChars = 6;
const smallTalkWords = new Set(
  splitWords(`
    hi hey hallo hello moin servus na guten good morgen morning tag abend evening danke dank vielen thanks thank you thx
    super cool top perfekt prima klasse toll great nice wie gehts geht es dir how are bye tschuss ciao lol haha ja yes
    yep yeah jo ok okay nein no nope klar sure gerne bitte please genau passt einverstanden stimmt agreed right gut fine
    alles mach mache machen macht das dies tu tue so los weiter jetzt dann und nur einfach do it that this go ahead
    continue now then and just`),
);

export function isMeaningfulText(text: string): boolean {
  // A Chinese sign says as much as two letters, at least.
  const chars = text.trim().replace(/\p{sc=Han}/gu, '$&$&').length;
  return chars >= minChars && splitWords(foldForMatch(text)).some((word) => !smallTalkWords.has(word));
}
