/** The search fold: indexes and their queries both go through it. "Straße" is "strasse", "Äpfel" is "apfel". */
export function foldText(text: string): string {
  return text.toLowerCase().replaceAll('ß', 'ss').normalize('NFKD').replace(/\p{M}/gu, '');
}

export function foldedWords(text: string): string[] {
  return splitWords(foldText(text));
}

/** The runs of letters and digits, of any script. */
export function splitWords(text: string): string[] {
  return text.match(/[\p{L}\p{N}]+/gu) ?? [];
}
