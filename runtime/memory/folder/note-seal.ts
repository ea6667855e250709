// The last line above a note's text is its seal, made of all else in the file: so the app knows what it wrote itself, on each of
// the owner's PCs and after a restart. Whatever a command, a coding agent or an editor changed has none, or one that no longer fits.
import { handMark, isMarked, marksOf, openMarks, ownersMark, withMarks } from '../../../common/records/note-marks.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { storedSource } from '../words/said-by.ts';
import type { MemoryNote } from './note-file.ts';

const sealChars = 16;
const withHead = /^(---[ \t]*\n(?:[^\n]*\n)*?)(---[ \t]*(?:\n.*)?)$/s;
const sealLine = /^seal:[ \t]*(\w*)[ \t]*\n/m;

export function sealed(text: string): string {
  const { head, rest } = partsOf(text);
  return `${head}seal: ${sealOf(head, rest)}\n${rest}\n`;
}

export function hasSeal(text: string): boolean {
  return partsOf(text).seal !== undefined;
}

export function isSealed(text: string): boolean {
  return partsOf(text).seal === sealFor(text);
}

/** The seal that the text would have. */
export function sealFor(text: string): string {
  const { head, rest } = partsOf(text);
  return sealOf(head, rest);
}

/** Nobody knows who wrote an older file without marks. Like all of an older version it stays open until the owner has answered. */
export function fromBeforeSeals(note: MemoryNote): MemoryNote {
  return isSigned(note) ? note : { ...note, source: storedSource(withMarks(note.source ?? '', ['unknown'])) };
}

export function isSigned({ source, by }: MemoryNote): boolean {
  return by !== undefined || isMarked(source);
}

/** Nobody has said who may hear of what was written past the app. What is the owner's alone stays so. */
export function writtenPastApp(note: MemoryNote): MemoryNote {
  const marks = marksOf(note);
  if (openMarks(marks).includes(ownersMark)) return note;
  return { ...note, source: storedSource(withMarks(note.source ?? note.by ?? '', [...marks, handMark])) };
}

function sealOf(head: string, rest: string): string {
  return sha256Hex(head + rest).slice(0, sealChars);
}

/** Of a text without front matter, an empty one. */
function partsOf(text: string): { head: string; rest: string; seal?: string } {
  const plain = normalizeText(text);
  const [, head = '---\n', rest = `---\n\n${plain}`] = withHead.exec(plain) ?? [];
  return { head: head.replace(sealLine, ''), rest, seal: sealLine.exec(head)?.[1] };
}
