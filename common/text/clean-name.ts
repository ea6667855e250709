import { cutText, firstChars } from './cut-text.ts';

const mailAddress = /[^\s@<>()"',;]+@[^\s@<>()"',;]+\.[a-z]{2,}/gi;
const leftoverTail = /[·(]\s*\)?\s*$/;
/** The search for addresses takes the square of the length, and another device may have given the name. */
const maxRead = 500;

/** The name of an account, device or app as texts show it: without e-mail addresses and without `drop`. */
export function cleanName(name: string, drop?: string): string {
  const kept = firstChars(name, maxRead).replaceAll(drop?.trim() ?? '', '');
  return cutText(kept.replace(mailAddress, '').replace(leftoverTail, '').trim(), 40) || 'unnamed';
}
