import { domainToASCII } from 'node:url';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { decodeWords, encodeHeaderText, needsWords } from './encoded-words.ts';

export interface MailAddress {
  name?: string;
  address: string;
}

const unsafe = /[\u0000-\u0020\u007f\s<>()",;:\\]/;

/** Whether mail can be sent there. Nothing in it could end a header or an SMTP command. */
export function isMailAddress(address: string): boolean {
  const [local, domain = '', ...more] = address.split('@');
  const isWhole = Boolean(local) && more.length === 0 && /[^.]\.[^.]/.test(domain);
  return isWhole && address.length <= 254 && !unsafe.test(address);
}

/** The people of a header. Whatever has no "@" is left out; the rest may still not be a usable address. */
export function parseAddresses(header: string): MailAddress[] {
  const found: MailAddress[] = [];
  let words: string[] = [];
  let hasAt = false;
  let inBrackets: string | undefined;
  let comment = '';
  const finish = () => {
    const name = (inBrackets === undefined ? comment : words.join('')).trim();
    const address = (inBrackets ?? words.join('')).trim();
    if (address.includes('@')) found.push({ ...(name && { name: decodeWords(name) }), address });
    words = [];
    hasAt = false;
    inBrackets = undefined;
    comment = '';
  };
  for (let at = 0; at < header.length; at++) {
    const char = header[at] as string;
    if (char === '"') {
      const quoted = until(header, at + 1, '"');
      words.push(quoted.text);
      at = quoted.end;
    } else if (char === '<') {
      const end = header.indexOf('>', at);
      inBrackets = header.slice(at + 1, end < 0 ? undefined : end);
      at = end < 0 ? header.length : end;
    } else if (char === '(') {
      const inner = until(header, at + 1, ')');
      comment = inner.text;
      at = inner.end;
    } else if (char === ',' || char === ';') finish();
    // The name of a group stands before a colon; an address there is a mistake that must show.
    else if (char === ':' && !hasAt) words = [];
    else {
      words.push(char);
      hasAt ||= char === '@';
    }
  }
  finish();
  return found;
}

/** Whom a text names that somebody wrote by hand: also one below the other, or side by side without a comma. */
export function writtenAddresses(text: string): MailAddress[] {
  const separated = text
    .replace(/>\s*(?=[^\s,;>])/g, '>, ')
    // A header of its own is no address: that mistake must show.
    .replace(/\n(?![ \t]*(?:[<(]|[\w-]+:))/g, ', ')
    .replace(/(@[^\s,;<>()"@]+)[ \t]+(?=[^\s,;<>()"@]+@)/g, '$1, ');
  return parseAddresses(separated);
}

/** For a header of ours. */
export function formatAddress({ name = '', address }: MailAddress): string {
  const cleaned = asciiAddress(address.replace(new RegExp(unsafe, 'g'), ''));
  const shown = name.replace(/[\r\n]+/g, ' ').trim();
  if (!shown) return cleaned;
  if (needsWords(shown)) return `${encodeHeaderText(shown)} <${cleaned}>`;
  const isPlain = /^[\w !#$%&'*+\-/=?^`{|}~]+$/.test(shown);
  return `${isPlain ? shown : `"${shown.replace(/["\\]/g, '\\$&')}"`} <${cleaned}>`;
}

/** Mail servers know a domain such as "müller.de" by its ASCII form only. */
export function asciiAddress(address: string): string {
  const at = address.lastIndexOf('@') + 1;
  return address.slice(0, at) + (asciiDomain(address.slice(at)) || address.slice(at));
}

/** Empty when there is no such form. */
export function asciiDomain(domain: string): string {
  if (/^[\x00-\x7f]*$/.test(domain)) return domain;
  // Node's function would take these for the end of the domain.
  return /[/\\?#:%@]/.test(domain) ? '' : domainToASCII(domain);
}

export function displayAddress({ name, address }: MailAddress): string {
  return name ? `${name} <${address}>` : address;
}

export function formatAddressList(list: readonly MailAddress[]): string {
  return list
    .map(({ name, address }) => oneLine(displayAddress({ name: name && decodeWords(name), address })))
    .join(', ');
}

/** What stands before the closing character, without the backslashes that protect others. */
function until(text: string, from: number, closing: string): { text: string; end: number } {
  const chars: string[] = [];
  let at = from;
  for (; at < text.length && text[at] !== closing; at++) {
    if (text[at] === '\\') at++;
    chars.push(text[at] ?? '');
  }
  return { text: chars.join(''), end: at };
}
