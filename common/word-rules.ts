/** Looks up what a table says of a word. Another version of the app may have stored or sent one that isn't in it. */
export function rulesByWord<Word extends string, Rules>(
  table: Readonly<Record<Word, Rules>>,
  ofOtherVersion: Rules,
): (word: Word) => Rules {
  const known = new Map<string, Rules>(Object.entries(table));
  return (word) => known.get(word) ?? ofOtherVersion;
}

/** The words of a table that it says this of. */
export function wordsWhere<Word extends string, Rules>(
  table: Readonly<Record<Word, Rules>>,
  says: (rules: Rules) => boolean,
): Word[] {
  return (Object.keys(table) as Word[]).filter((word) => says(table[word]));
}
