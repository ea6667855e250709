import { withoutEnd } from '../../../../common/text/without-end.ts';

const printableAscii = /^[\x20-\x7e]*$/;

/** A piece of a command: words that go as they are, or bytes that go as a literal. */
export type CommandPart = string | Buffer;

/** Somebody's text as an argument that can neither end its command nor add another. */
export function imapString(text: string): CommandPart {
  if (printableAscii.test(text)) return `"${text.replace(/["\\]/g, '\\$&')}"`;
  return Buffer.from(text.replace(/[\r\n]+/g, ' ').replaceAll('\0', ''));
}

export function folderNameArg(name: string): CommandPart {
  return imapString(encodeFolderName(name));
}

/** Modified UTF-7. */
export function encodeFolderName(name: string): string {
  return name
    .replaceAll('&', '&-')
    .replace(/[^\x20-\x7e]+/g, (run) => `&${withoutEnd(base64Of(run), /=/).replaceAll('/', ',')}-`);
}

export function decodeFolderName(name: string): string {
  return name.replace(/&([A-Za-z0-9+,]*)-/g, (_, run: string) => (run ? textOf(run.replaceAll(',', '/')) : '&'));
}

function base64Of(text: string): string {
  return Buffer.from(text, 'utf16le').swap16().toString('base64');
}

function textOf(base64: string): string {
  const bytes = Buffer.from(base64, 'base64');
  return bytes
    .subarray(0, bytes.length & ~1)
    .swap16()
    .toString('utf16le');
}
