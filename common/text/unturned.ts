/**
 * A name without the signs that turn the direction of writing: with them it would read as another one, and so would what
 * stands beside it.
 */
export function unturned(name: unknown): string {
  return String(name).replace(/\p{Bidi_C}/gu, '');
}
