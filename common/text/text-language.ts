import { languageCode } from '../dictation/language-hint.ts';

/** Whose script it is, the language that most texts in it have first. */
const scripts: [sign: RegExp, languages: string][] = [
  [/[\p{sc=Hira}\p{sc=Kana}]/gu, 'ja'],
  [/\p{sc=Hang}/gu, 'ko'],
  [/\p{sc=Han}/gu, 'zh yue ja'],
  [/[іїєґ]/gu, 'uk be kk'],
  [/\p{sc=Cyrl}/gu, 'ru uk bg sr mk be kk ky mn'],
  [/\p{sc=Arab}/gu, 'ar fa ur ps ckb'],
  [/\p{sc=Hebr}/gu, 'he iw yi'],
  [/\p{sc=Grek}/gu, 'el'],
  [/\p{sc=Thai}/gu, 'th'],
  [/\p{sc=Deva}/gu, 'hi mr ne'],
];

const noLetters = [/(?!)/, 0] as const;

/**
 * Those in Latin letters that are told apart; a text in any other counts as one in the usual language. The letters are what a
 * language has before others, and tell as much as so many of its common words; without any, say `noLetters`.
 */
const latinLanguages: Record<string, [commonWords: string, letters: RegExp, weight: number]> = {
  de: ['der die das und ist nicht ich sie wir ein eine mit auf für auch zu den dem es du', /[äöü]/i, 2],
  en: ['the and is not you we with for this that are to of it in a', ...noLetters],
  fr: ['le la les et est pas vous nous une avec pour des du je que dans', ...noLetters],
  es: ['el los las y es no usted nosotros una con para del que en por yo', ...noLetters],
  it: ['il gli e è non noi una con per della che sono questo di io', ...noLetters],
  nl: ['de het en is niet wij een met voor van dat ik zijn ook', ...noLetters],
  pt: ['o os as e é não nós uma com para do que em eu você', ...noLetters],
  pl: ['i w na z do nie to się że jest są jak co tak ale dla mam', /[ąęłńśźż]/i, 3],
  tr: ['ve bir bu için ile var yok ne çok değil ama daha gibi ben mi', /[ğışİ]/, 3],
};
/** So many words have a common one among them. */
const wordsPerCommon = 6;

/**
 * The language of a text, as far as its letters and words tell; else the usual one, which may also be a tag such as "de-AT",
 * or nothing.
 */
export function textLanguage(text: string, usual?: string): string | undefined {
  const own = languageCode(usual);
  const languages = languagesOfScript(text) ?? clearLanguage(text, own);
  return languages && !languages.includes(own ?? '') ? languages[0] : usual;
}

/** Nothing for Latin letters. A word in another script may stand among them. */
function languagesOfScript(text: string): string[] | undefined {
  const others = text.match(/(?!\p{sc=Latin})(?:\p{Lo}{1,2}|[\p{Lu}\p{Ll}\p{M}]+)/gu)?.length ?? 0;
  if (others <= (text.match(/\p{sc=Latin}+/gu)?.length ?? 0)) return undefined;
  return scripts.find(([sign]) => 8 * (text.match(sign)?.length ?? 0) >= others)?.[1].split(' ');
}

/** Nothing unless one clearly leads. */
function clearLanguage(text: string, usual: string | undefined): string[] | undefined {
  if (text.includes('ß')) return ['de'];
  const words = text.toLowerCase().match(/\p{L}+/gu) ?? [];
  // The letters of a language that isn't known here may be any of these.
  const lettersTell = !usual || usual in latinLanguages;
  const [best, second] = Object.entries(latinLanguages)
    .map(([language, [commonWords, letters, weight]]) => {
      const common = new Set(commonWords.split(' '));
      const forLetters = lettersTell && letters.test(text) ? weight : 0;
      return { language, score: words.filter((word) => common.has(word)).length + forLetters };
    })
    .sort((a, b) => b.score - a.score);
  if (!best || !second || best.score < 2 || best.score === second.score) return undefined;
  return usual && best.score * wordsPerCommon < words.length ? undefined : [best.language];
}
