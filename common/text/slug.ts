/** A text in small letters and digits, with one hyphen in place of all else; empty when none of it can stay. */
export function slugOf(text: string, max?: number): string {
  return text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, max)
    .replace(/-$/, '');
}
