const stopWords = new Set(
  foldedWords(`
    the and for with that this from into your have has are was were not but you can all any how what when where which
    who will would should could about over under than then them they their its out use using used make made need needs
    want to of in on at by an as is it be or if so do we my our me i a
    und der die das ein eine mit für von zu ist nicht ich wir sie er es im am auf den dem des als auch wie wenn oder aber`),
);

/** Folded as the catalogue's index folds them: "für" is "fur". */
export function keywords(text: string, max = 12): string[] {
  return [...new Set(foldedWords(text))].filter((word) => word.length >= 2 && !stopWords.has(word)).slice(0, max);
}

/** A keyword in a full-text query. From three letters on it also finds longer words. */
export function queryTerm(keyword: string): string {
  return `"${keyword.replaceAll('"', '""')}"${keyword.length >= 3 ? '*' : ''}`;
}

/** How many of the keywords the text holds. */
export function wordHits(wanted: readonly string[], text: string): number {
  const words = keywords(text, 400);
  const fits = (keyword: string, word: string) =>
    word.startsWith(keyword) || (word.length >= 4 && keyword.startsWith(word));
  return wanted.filter((keyword) => words.some((word) => fits(keyword, word))).length;
}

function foldedWords(text: string): string[] {
  const folded = text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '');
  return folded.match(/[\p{L}\p{N}]+/gu) ?? [];
}
