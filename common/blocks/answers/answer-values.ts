import { isFileId } from '../../ids.ts';
import { isGiven, isPlainObject, type JsonObject, trimmed } from '../../json.ts';

/** The name of a stored file among those that an answer carries. */
export type FileNameLookup = (fileId: string) => string | undefined;

const unnamedFile = 'a file';
const maxListDepth = 64;

/** An answer is any JSON value; one that is no object counts as its `value`. */
export function answerFields(answer: unknown): JsonObject {
  return isPlainObject(answer) ? answer : { value: answer };
}

/** Texts trimmed and numbers written out, of a list or a single value; all else is left out. */
export function answerWords(value: unknown): string[] {
  return [value].flat().flatMap((entry) => (typeof entry === 'number' ? String(entry) : trimmed(entry) || []));
}

export function namesStoredFile(text: string): boolean {
  return isFileId(text.toLowerCase());
}

/** The name of a stored file or the last part of a path; nothing for a file that the lookup does not know. */
export function fileLabel(reference: string, fileName?: FileNameLookup): string | undefined {
  if (namesStoredFile(reference)) return fileName ? fileName(reference.toLowerCase()) : unnamedFile;
  return reference.split(/[/\\]/).at(-1) || reference;
}

export function answerValueText(value: unknown, fileName?: FileNameLookup): string {
  const texts = [value].flat(maxListDepth).map((entry) => singleValueText(entry, fileName));
  return texts.filter(Boolean).join(', ');
}

function singleValueText(value: unknown, fileName?: FileNameLookup): string {
  if (!isGiven(value)) return '';
  if (typeof value === 'boolean') return value ? 'yes' : 'no';
  if (typeof value === 'string') {
    const text = value.trim();
    return namesStoredFile(text) ? (fileLabel(text, fileName) ?? unnamedFile) : text;
  }
  if (isPlainObject(value) && typeof value.fileId === 'string' && namesStoredFile(value.fileId)) {
    return fileName?.(value.fileId.toLowerCase()) || trimmed(value.name) || unnamedFile;
  }
  try {
    return JSON.stringify(value);
  } catch {
    return '';
  }
}
