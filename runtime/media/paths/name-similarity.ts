import { foldText } from '../../../common/text/fold-text.ts';

/** From 0 to 1, without regard to case, accents and what parts the words of a file name. */
export function nameSimilarity(a: string, b: string): number {
  const [short = '', long = ''] = [a, b]
    .map((name) => foldText(name).replace(/[\s._-]/g, ''))
    .sort((x, y) => x.length - y.length);
  if (!short) return 0;
  if (short === long) return 1;
  if (short.length >= 3 && short.length * 2 >= long.length) {
    if (long.startsWith(short)) return 0.9;
    if (long.includes(short)) return 0.8;
  }
  if (short.length < 2) return 0;

  const unmatched = pairsOf(long);
  for (const pair of pairsOf(short)) {
    if (unmatched.includes(pair)) unmatched.splice(unmatched.indexOf(pair), 1);
  }
  return (2 * (long.length - 1 - unmatched.length)) / (short.length + long.length - 2);
}

function pairsOf(name: string): string[] {
  return Array.from({ length: name.length - 1 }, (_, at) => name.slice(at, at + 2));
}
