/** In this order. The capitals S and X stand for the sounds "sch" and "ch", apart from the letters s and x. */
const soundRules: [RegExp, string][] = [
  [/[^a-z]/g, ''],
  [/sch/g, 'S'],
  [/ch/g, 'X'],
  [/ck/g, 'k'],
  [/ph/g, 'f'],
  [/th/g, 't'],
  [/tz|ts|z/g, 's'],
  [/qu/g, 'kf'],
  [/[cq]/g, 'k'],
  [/[vw]/g, 'f'],
  [/ie|y/g, 'i'],
  [/(?<=[^aeiou])h/g, ''],
  [/x/g, 'ks'],
  [/(.)\1+/g, '$1'],
];

/** A key shared by words that sound alike, spelled the German or the English way: Philipp and Filip. */
export function soundKey(word: string): string {
  return soundRules.reduce(
    (key, [spelling, sound]) => key.replace(spelling, sound),
    word.normalize('NFD').toLowerCase(),
  );
}
