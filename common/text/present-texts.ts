/** For a list written as `[condition && 'text', …]`: the texts whose condition holds. */
export function presentTexts(candidates: (string | false | undefined)[]): string[] {
  return candidates.flatMap((text) => text || []);
}

/** "Ada, Ben and Cleo" */
export function listText(texts: readonly string[], last: 'and' | 'or' = 'and'): string {
  return presentTexts([texts.slice(0, -1).join(', '), texts.at(-1)]).join(` ${last} `);
}
