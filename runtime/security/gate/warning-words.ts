// Words by which a text may say what is not to happen: "Never write to …, that is a scammer!" They only ever add a question: an
// address beside one of them is not taken for ordered.
import { splitWords } from '../../../common/text/fold-text.ts';
import { foldForMatch } from '../../../common/text/keywords.ts';

const nots = `
  not no never none nobody cannot dont doesnt didnt wont shouldnt mustnt stop avoid beware ignore block delete refuse
  nicht nichts nie niemals niemand kein keine keinen keinem keiner keinesfalls vorsicht sperre blockiere ignoriere loesche
  ne pas jamais rien aucun aucune non nunca jamas nada ningun ninguna nao niet nooit geen
  inte aldrig ikke aldri nigdy nikdy nem soha degil asla sakin
  не нет ни никогда никому нельзя ні ніколи لا لن لم नहीं मत`;
/** However they go on: "scammer", "Betrüger". */
const frauds = /^(?:scam|spam|phish|fraud|fake|betrug|betrueg|arnaque|estafa|truffa|oplicht|bedrager|oszust|мошенн)/u;
/** Written without blanks between the words, or as a part of them. */
const within = /n['’]t(?!\p{L})|[不别別勿沒没無禁]|ない|ません|않|말아|마세요|안돼/iu;

const known = new Set(splitWords(foldForMatch(nots)));

/** "No. Write to …": it answers what was asked before. */
const answer = /^\s*\p{L}+[.!]\s+(?=\p{L}+ )/u;

export function warns(text: string): boolean {
  const said = text.replace(answer, '');
  return within.test(said) || splitWords(foldForMatch(said)).some((word) => known.has(word) || frauds.test(word));
}
