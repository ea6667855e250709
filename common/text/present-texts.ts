/** For a list written as `[condition && 'text', …]`: the texts whose condition holds. */
export function presentTexts(candidates: (string | false | undefined)[]): string[] {
  return candidates.flatMap((text) => text || []);
}
