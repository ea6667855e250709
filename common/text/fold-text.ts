/** What Unicode takes for letters of their own, and people without such keys type as these. */
const plainLetters: Record<string, string> = { ß: 'ss', ı: 'i', ł: 'l', ø: 'o', đ: 'd', æ: 'ae', œ: 'oe', ς: 'σ' };

/** The search fold, without case and accents: "Straße" is "strasse", "Łódź" is "lodz". */
export function foldText(text: string): string {
  const lower = text.toLowerCase();
  if (!/[^\0-\x7f]/.test(lower)) return lower;
  return lower
    .replace(/[ßıłøđæœς]/g, (letter) => plainLetters[letter] ?? letter)
    .normalize('NFKD')
    .replace(/\p{M}/gu, '');
}

/** Whether the row of a list that shows these texts is one that the person looks for. */
export function isFoundIn(query: string, ...texts: (string | undefined)[]): boolean {
  return foldText(texts.join(' ')).includes(foldText(query.trim()));
}

/** The runs of letters and digits, of any script. */
export function splitWords(text: string): string[] {
  return text.match(/[\p{L}\p{N}]+/gu) ?? [];
}
