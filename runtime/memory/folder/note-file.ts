import { dropUndefined, toJson } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asNumber } from '../../../common/json.ts';
import type { KnowledgeKind } from '../../../common/records/knowledge.ts';
import { asKnowledgeKind, defaultConfidence } from '../../../common/records/knowledge.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { parseFrontMatter, readFrontMatterValue, stringList } from '../../../common/text/front-matter.ts';
import { subconsciousId } from '../companion/author.ts';
import type { NoteSource } from '../words/said-by.ts';

// A note's file: front matter, then its text. The person edits these files too.

/**
 * What its writer says of a note. Each rewrite of the file reaches the other PCs, so what changes without the note, such as
 * when it was read, stands elsewhere.
 */
export interface MemoryNote {
  path: string;
  title: string;
  description?: string;
  kind?: KnowledgeKind;
  tags?: string[];
  updated: number;
  /** "<kind>" or "<kind>:<ref>". */
  source?: NoteSource;
  text: string;
  validFrom?: number;
  validTo?: number;
  by?: string;
  confidence?: number;
  untrusted?: true;
  /** The front matter's other keys, which a rewrite keeps. */
  extra?: JsonObject;
}

type Told = Omit<MemoryNote, 'path' | 'text' | 'extra'>;

interface FrontMatterField<Value> {
  key: string;
  /** Empty for what needs no line. */
  text(value: Value): string;
  read(value: unknown): Value | undefined;
}

/** How each field stands in the front matter, in this order. */
const fields: { readonly [Name in keyof Told]-?: FrontMatterField<NonNullable<Told[Name]>> } = {
  title: { key: 'title', text: plainOrJson, read: textOf },
  description: {
    key: 'description',
    text: plainOrJson,
    read: (value) => (typeof value === 'string' && oneLine(value)) || undefined,
  },
  kind: { key: 'kind', text: String, read: (value) => asKnowledgeKind(textOf(value)) },
  tags: { key: 'tags', text: tagList, read: tagsOf },
  updated: { key: 'updated', text: isoTime, read: timeOf },
  source: { key: 'source', text: plainOrJson, read: (value) => textOf(value) as NoteSource | undefined },
  validFrom: { key: 'valid-from', text: isoTime, read: timeOf },
  validTo: { key: 'valid-to', text: isoTime, read: timeOf },
  by: { key: 'by', text: plainOrJson, read: textOf },
  confidence: {
    key: 'confidence',
    text: (value) => (value === defaultConfidence ? '' : String(value)),
    read: asNumber,
  },
  untrusted: { key: 'untrusted', text: String, read: (value) => value === true || undefined },
};
const eachField: [string, FrontMatterField<unknown>][] = Object.entries(fields);
const ownKeys = new Set(['seal', ...eachField.map(([, { key }]) => key)]);
/** A file that is so much newer than its front matter says was edited by hand. */
const handEditAfterMs = 2000;

export function noteText(note: Omit<MemoryNote, 'path'>): string {
  const told = eachField.map(([name, { key, text }]) => {
    const value = note[name as keyof Told];
    return [key, value === undefined || value === '' ? '' : text(value)];
  });
  const extra = Object.entries(note.extra ?? {}).filter(([key]) => key !== 'description' || !note.description);
  const lines = [...told, ...extra.map(([key, value]) => [key, jsonLine(value)])];
  const head = lines.flatMap(([key, value]) => (value ? `${key}: ${value}` : []));
  return `---\n${head.join('\n')}\n---\n\n${note.text.trim()}\n`;
}

export function parseNote(path: string, text: string, fileTimeMs: number): MemoryNote {
  const { data, body } = parseFrontMatter(text);
  const told = Object.fromEntries(eachField.map(([name, { key, read }]) => [name, read(data[key])])) as Partial<Told>;
  const stated = told.updated ?? -Infinity;
  const isEdited = stated < fileTimeMs - handEditAfterMs;
  const updated = isEdited ? Math.floor(fileTimeMs) : stated;
  const extra = Object.entries(data).filter(
    ([key, value]) => !ownKeys.has(key) || (key === 'description' && typeof value !== 'string'),
  );
  return dropUndefined({
    ...told,
    path,
    title: told.title ?? textOf(/^#[ \t]+(\S.*)$/m.exec(body)?.[1]) ?? path.replace(/^.*\/|\.md$/gis, ''),
    updated,
    text: body,
    // For the companion it is when the words were said, and these are newer.
    validFrom: isEdited && told.by === subconsciousId ? updated : told.validFrom,
    extra: extra.length > 0 ? Object.fromEntries(extra) : undefined,
  });
}

function plainOrJson(value: string): string {
  const isPlain =
    /^[\p{L}\p{N}][\p{L}\p{N} _.,()/@+-]*$/u.test(value) && !/^(true|false|null|-?\d+(\.\d+)?)$/.test(value);
  return isPlain ? value : jsonLine(value);
}

/** A list that would read back as other tags, such as one with quotes beside commas, is written as JSON. */
function tagList(tags: string[]): string {
  if (tags.length === 0) return '';
  const list = `[${tags.map((tag) => (tag.includes(',') ? jsonLine(tag) : plainOrJson(tag))).join(', ')}]`;
  return toJson(stringList(readFrontMatterValue(list))) === toJson(tags) ? list : jsonLine(tags);
}

/** JSON leaves Unicode's line separators as they are, and they would end the entry. */
function jsonLine(value: unknown): string {
  return toJson(value).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029');
}

function tagsOf(value: unknown): string[] | undefined {
  const tags = stringList(value);
  return tags.length > 0 ? tags : undefined;
}

function isoTime(at: number): string {
  return new Date(at).toISOString();
}

function textOf(value: unknown): string | undefined {
  return (['string', 'number', 'boolean'].includes(typeof value) && String(value).trim()) || undefined;
}

function timeOf(value: unknown): number | undefined {
  return typeof value === 'number' || typeof value === 'string' ? asNumber(new Date(value).getTime()) : undefined;
}
