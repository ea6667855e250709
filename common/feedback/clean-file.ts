import { firstChars } from '../text/cut-text.ts';

/** The last part of a path, fit to be a file's name anywhere. */
export function reportFileName(given: string): string {
  const last = given.slice(Math.max(given.lastIndexOf('/'), given.lastIndexOf('\\')) + 1);
  const name = firstChars(last.replace(/[\u0000-\u001f\u007f]/g, '').trim(), 120);
  return ['', '.', '..'].includes(name) ? 'file' : name;
}

export function cleanMime(given: string): string {
  const mime = given.trim().toLowerCase();
  const part = '[a-z\\d][a-z\\d.+-]*';
  return mime.length <= 100 && new RegExp(`^${part}/${part}$`).test(mime) ? mime : 'application/octet-stream';
}
