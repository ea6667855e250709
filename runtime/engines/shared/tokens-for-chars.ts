/** Errs on the high side, since ids, code and many languages take a token for every two characters. */
export function tokensForChars(chars: number): number {
  return Math.ceil(chars / 2);
}
