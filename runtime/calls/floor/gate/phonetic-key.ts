/** In this order. */
const sounds: [RegExp, string][] = [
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
  [/([^aeiou])h/g, '$1'],
  [/x/g, 'ks'],
  [/(.)\1+/g, '$1'],
];

/** Names that sound alike in German or English have one key: "Philipp" and "Filip". The word is folded already. */
export function phoneticKey(word: string): string {
  return sounds.reduce((key, [from, to]) => key.replace(from, to), word.replace(/[^a-z]/g, ''));
}
