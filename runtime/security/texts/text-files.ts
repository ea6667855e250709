import { rmSync } from 'node:fs';
import { throwBadRequest } from '../../../common/errors.ts';
import { maxSecurityTextChars, type SecurityTopic } from '../../../common/security/security-topics.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { type ReadResult, readTextFile } from '../../../machine/files/read-text-file.ts';
import { type OwnWrites, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

/** Null stands for no file. */
export type FileText = string | null;

const limits = { maxBytes: 64 * 1024 };

export function normalized(text: FileText): FileText {
  return text === null ? null : normalizeText(text).trim();
}

export function readSecurityFile(file: string): ReadResult {
  return readTextFile(file, limits);
}

/** A file that cannot be used reads as no file. */
export function usableText(read: ReadResult): FileText {
  return read.kind === 'ok' ? read.text.trim() : null;
}

export function writeSecurityFile(file: string, text: FileText, writes: OwnWrites): void {
  if (text !== null) {
    writeFileAtomic(file, `${text}\n`, writes);
    return;
  }
  rmSync(file, { force: true });
  writes.wrote(file);
}

export function checkPlainText(topic: SecurityTopic, text: FileText): void {
  if (text === null || (text.length <= maxSecurityTextChars && !/[^\P{Cc}\t\n\r]/u.test(text))) return;
  throwBadRequest(`A security text is plain text of at most ${maxSecurityTextChars} characters.`, { topic });
}

/** Whoever has no name yet is "the person", with a capital where a sentence begins. */
export function fillName(text: string, name: string): string {
  const begins = /(?<=^|[.!?] )\{\{name\}\}/gm;
  return text.replace(begins, () => capitalized(name)).replaceAll('{{name}}', () => name);
}
