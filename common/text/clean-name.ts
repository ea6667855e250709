import { cutText } from './cut-text.ts';

const mailAddress = /[^\s@<>()"',;]+@[^\s@<>()"',;]+\.[a-z]{2,}/gi;
const leftoverTail = /[·(]\s*\)?\s*$/;

/** The name of an account, device or app as texts show it: without e-mail addresses and without `drop`. */
export function cleanName(name: string, drop?: string): string {
  const kept = name.replaceAll(drop?.trim() ?? '', '');
  return cutText(kept.replace(mailAddress, '').replace(leftoverTail, '').trim(), 40) || 'unnamed';
}
