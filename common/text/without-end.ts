/**
 * The text without the run of such signs at its end. `/[. ]+$/` would go through each other run of them again from each of its
 * signs: a text from outside may be one long run.
 */
export function withoutEnd(text: string, sign: RegExp): string {
  let end = text.length;
  while (end > 0 && sign.test(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}
