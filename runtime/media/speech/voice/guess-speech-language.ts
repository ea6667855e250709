const commonWords = {
  de: 'der die das und ist nicht ich sie wir ein eine mit auf für auch zu den dem es du',
  en: 'the and is not you we with for this that are to of it in a',
  fr: 'le la les et est pas vous nous une avec pour des du je que dans',
  es: 'el los las y es no usted nosotros una con para del que en por yo',
  it: 'il gli e è non noi una con per della che sono questo di io',
  nl: 'de het en is niet wij een met voor van dat ik zijn ook',
  pt: 'o os as e é não nós uma com para do que em eu você',
};

/** Nothing unless one language clearly leads. */
export function guessSpeechLanguage(text: string): string | undefined {
  if (text.includes('ß')) return 'de';
  const words = text.toLowerCase().match(/\p{L}+/gu) ?? [];
  const [best, second] = Object.entries(commonWords)
    .map(([language, list]) => {
      const common = new Set(list.split(' '));
      const forUmlauts = language === 'de' && /[äöü]/i.test(text) ? 2 : 0;
      return { language, score: words.filter((word) => common.has(word)).length + forUmlauts };
    })
    .sort((a, b) => b.score - a.score);
  return best && second && best.score >= 2 && best.score > second.score ? best.language : undefined;
}
