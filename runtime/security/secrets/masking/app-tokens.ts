import { tokenStarts } from '../../../../common/app-token.ts';

export const tokenMark = '‹secret:runtime-token›';

const start = `(${Object.values(tokenStarts).join('|')})`;
// Tokens of older versions have no beginning of their own, so each text of their length is looked up.
const tokens = new RegExp(`${start}[\\w-]{43,64}|(?<![\\w-])[\\w-]{43}(?![\\w-])`, 'g');
const unfinished = new RegExp(`${start}[\\w-]{0,63}$`);

/** Masks what opens a company of this app to whoever holds it, be it this one or another. */
export function maskAppTokens(text: string, isIssued: (token: string) => boolean): string {
  return text.replace(tokens, (found, known) => (known || isIssued(found) ? tokenMark : found));
}

/** Without a token at the end that is still being written. */
export function withoutUnfinishedToken(text: string): string {
  return text.replace(unfinished, '');
}
