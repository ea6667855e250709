import { dropUndefined, toJson } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asNumber } from '../../../common/json.ts';
import type { KnowledgeKind } from '../../../common/records/knowledge.ts';
import { asKnowledgeKind, defaultConfidence } from '../../../common/records/knowledge.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { parseFrontMatter, readFrontMatterValue, stringList } from '../../../common/text/front-matter.ts';
import { subconsciousId } from '../companion/author.ts';
import { type NoteSource, storedSource } from '../words/said-by.ts';

// A note's file: front matter, then its text. The person edits these files too.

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

const ownKeys = new Set('title kind tags updated source valid-from valid-to by confidence untrusted seal'.split(' '));
/** A file that is so much newer than its front matter says was edited by hand. */
const handEditAfterMs = 2000;

export function noteText(note: Omit<MemoryNote, 'path'>): string {
  const { description, tags, source, by, confidence } = note;
  const extra = Object.entries(note.extra ?? {}).filter(([key]) => key !== 'description' || !description);
  const lines = [
    ['title', plainOrJson(note.title)],
    ['description', description && plainOrJson(description)],
    ['kind', note.kind],
    ['tags', tags?.length && tagList(tags)],
    ['updated', isoTime(note.updated)],
    ['source', source && plainOrJson(source)],
    ['valid-from', isoTime(note.validFrom)],
    ['valid-to', isoTime(note.validTo)],
    ['by', by && plainOrJson(by)],
    ['confidence', confidence !== undefined && confidence !== defaultConfidence && String(confidence)],
    ['untrusted', note.untrusted],
    ...extra.map(([key, value]) => [key, jsonLine(value)]),
  ].flatMap(([key, value]) => (value ? `${key}: ${value}` : []));
  return `---\n${lines.join('\n')}\n---\n\n${note.text.trim()}\n`;
}

export function parseNote(path: string, text: string, fileTimeMs: number): MemoryNote {
  const { data, body } = parseFrontMatter(text);
  const description = typeof data.description === 'string' ? oneLine(data.description) : undefined;
  const tags = stringList(data.tags);
  const stated = timeOf(data.updated);
  const isEdited = stated === undefined || stated < fileTimeMs - handEditAfterMs;
  const updated = isEdited ? Math.floor(fileTimeMs) : stated;
  const [by, validFrom] = [textOf(data.by), timeOf(data['valid-from'])];
  const recorded = textOf(data.source);
  const extra = Object.entries(data).filter(([key]) =>
    key === 'description' ? description === undefined : !ownKeys.has(key),
  );
  return dropUndefined({
    path,
    title: textOf(data.title) ?? textOf(/^#[ \t]+(\S.*)$/m.exec(body)?.[1]) ?? path.replace(/^.*\/|\.md$/gis, ''),
    description: description || undefined,
    kind: asKnowledgeKind(textOf(data.kind)),
    tags: tags.length > 0 ? tags : undefined,
    updated,
    source: recorded === undefined ? undefined : storedSource(recorded),
    text: body,
    // For the companion it is when the words were said, and these are newer.
    validFrom: isEdited && by === subconsciousId ? updated : validFrom,
    validTo: timeOf(data['valid-to']),
    by,
    confidence: asNumber(data.confidence),
    untrusted: data.untrusted === true || undefined,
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
  const list = `[${tags.map((tag) => (tag.includes(',') ? jsonLine(tag) : plainOrJson(tag))).join(', ')}]`;
  return toJson(stringList(readFrontMatterValue(list))) === toJson(tags) ? list : jsonLine(tags);
}

/** JSON leaves Unicode's line separators as they are, and they would end the entry. */
function jsonLine(value: unknown): string {
  return toJson(value).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029');
}

function isoTime(at: number | undefined): string | undefined {
  return at === undefined ? undefined : new Date(at).toISOString();
}

function textOf(value: unknown): string | undefined {
  return (['string', 'number', 'boolean'].includes(typeof value) && String(value).trim()) || undefined;
}

function timeOf(value: unknown): number | undefined {
  return typeof value === 'number' || typeof value === 'string' ? asNumber(new Date(value).getTime()) : undefined;
}
