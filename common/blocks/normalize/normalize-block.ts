import { dropUndefined, type EachField } from '../../columns.ts';
import { isFileId } from '../../ids.ts';
import { isDeeperThan, isGiven, isPlainObject, type JsonObject } from '../../json.ts';
import { firstChars } from '../../text/cut-text.ts';
import { meantWord, spelled } from '../../text/usual-words.ts';
import { withoutReservedKeys } from '../ask-rules.ts';
import type { AskFields, BlockFailure, BlockResult, BlockType, BlockWarning, UiBlock } from '../block.ts';
import { diagramHint, resolveBlockType, yesNoOptions, yesNoWords } from '../catalog/aliases.ts';
import { blockSpec, isAskBlock } from '../catalog/block-catalog.ts';
import type { CatalogEntry, PropSpec } from '../catalog/catalog-entry.ts';
import { maxDepth } from '../json/dialect.ts';
import { asList, blockIdSlug, firstText, looseBoolean, scalarText, scalarTexts } from '../values/loose-values.ts';
import { readNumber } from '../values/numbers.ts';
import { blockNormalizers } from './block-normalizers.ts';
import { unknownValue } from './normalizer.ts';

const maxTypeWordChars = 40;
const typeNames = ['type', 'component', 'widget', 'block'];

/**
 * Turns any JSON value into a block of the catalog, or says why it is none. `nested`: it stands inside tabs. Another version
 * of the app may have written it, so what isn't known here is left out, with a warning. For what is written now, and can be
 * written anew, see `newBlock`.
 */
export function normalizeBlock(value: unknown, { nested = false } = {}): BlockResult {
  if (!isPlainObject(value)) return { ok: false, error: 'a ui block must be a JSON object with "type"', ask: false };
  const word = typeWordOf(value);
  if (word === undefined) return { ok: false, error: 'missing "type"', ask: false };

  const resolved = resolveBlockType(word);
  if (resolved === diagramHint) return diagramCallout(value);
  const entry = resolved && blockSpec(resolved);
  if (!entry) {
    return { ok: false, error: `unknown type "${firstChars(word, maxTypeWordChars)}"`, type: word, ask: false };
  }

  const { type } = entry;
  const ask = entry.kind === 'ask';
  if (ask && nested) return { ok: false, error: `${type} cannot be nested inside tabs`, type, ask };
  // The widget of a to-do comes as plain JSON, which no reader has kept shallow.
  if (!nested && isDeeperThan(value, maxDepth)) return { ok: false, error: `nesting too deep in ${type}`, type, ask };

  const written = withoutReservedKeys(value);
  applyTypeWordDefaults(spelled(word), type, written);
  const { source, unread } = watched(written);
  const warnings: BlockWarning[] = [];
  const block = buildBlock(entry, source, warnings);
  if (typeof block === 'string') return { ok: false, error: `${block} in ${type}`, type, ask };
  for (const name of unread()) warnings.push({ text: `"${firstChars(name, maxTypeWordChars)}" is not shown` });
  return { ok: true, block, warnings };
}

/** A block whose author waits to hear whether it is taken: it is refused where it would do something else than was written. */
export function newBlock(value: unknown): { ok: true; block: UiBlock } | BlockFailure {
  const result = normalizeBlock(value);
  const fault = result.ok && result.warnings.find(({ changes }) => changes);
  if (!fault) return result;
  const { type } = result.block;
  return { ok: false, error: `${fault.text} in ${type}`, type, ask: isAskBlock(result.block) };
}

/** What its reader is not shown of a block that can be used. */
export function blockWarnings(value: unknown): string | undefined {
  const result = normalizeBlock(value);
  return (result.ok && warningText(result.warnings)) || undefined;
}

/** For its agent. */
export function warningText(warnings: readonly BlockWarning[]): string {
  return [...new Set(warnings.map(({ text }) => text))].join('; ');
}

/** The block for its readers, and what it tells that none of them took. A lone word is about its looks. */
function watched(written: JsonObject): { source: JsonObject; unread(): string[] } {
  const read = new Set<PropertyKey>(typeNames);
  const source = new Proxy(written, {
    get(target, name) {
      read.add(name);
      return Reflect.get(target, name);
    },
  });
  const tells = (value: unknown) =>
    typeof value === 'string' ? /\S\s+\S/.test(value) : typeof value === 'object' && value;
  return { source, unread: () => Object.keys(written).filter((name) => !read.has(name) && tells(written[name])) };
}

function normalizeNested(value: unknown): BlockResult {
  return normalizeBlock(value, { nested: true });
}

/** The block, or its problem. */
function buildBlock(entry: CatalogEntry, source: JsonObject, warnings: BlockWarning[]): UiBlock | string {
  const props = blockNormalizers[entry.type](coerceProps(entry, source, warnings), source, warnings, normalizeNested);
  if (typeof props === 'string') return props;
  const id = scalarText(source.id);
  const block: JsonObject = {
    type: entry.type,
    id: id && blockIdSlug(id),
    title: scalarText(source.title),
    ...(entry.kind === 'ask' && askFields(source)),
    ...props,
  };
  const missing = Object.entries(entry.props).find(([name, prop]) => prop.required && isEmpty(block[name]));
  return missing ? `"${missing[0]}" missing` : (dropUndefined<JsonObject>(block) as UiBlock);
}

function askFields(source: JsonObject): AskFields {
  const todoGiven = isGiven(source.todo);
  const priority = scalarText(source.priority)?.toLowerCase();
  return {
    todo: todoGiven ? looseBoolean(source.todo) !== false : undefined,
    important: looseBoolean(source.important) || undefined,
    due: scalarText(source.due),
    priority: priority === 'high' || priority === 'urgent' ? 'high' : undefined,
    why: scalarText(source.why),
  } satisfies EachField<AskFields>;
}

function typeWordOf(source: JsonObject): string | undefined {
  const word = typeNames.map((name) => source[name]).find((value) => typeof value === 'string');
  return word ?? (typeof source.kind === 'string' && resolveBlockType(source.kind) ? source.kind : undefined);
}

function diagramCallout(source: JsonObject): BlockResult {
  const text = firstText(source, ['text', 'description', 'title']) ?? 'Diagram';
  return {
    ok: true,
    block: { type: 'callout', tone: 'info', text },
    warnings: [{ text: 'use ```mermaid for diagrams' }],
  };
}

function isEmpty(value: unknown): boolean {
  return value === undefined || value === '' || (Array.isArray(value) && value.length === 0);
}

/** Fills in what the word for a block's type already says: a "warning" is a callout with that tone. */
function applyTypeWordDefaults(word: string, type: BlockType, source: JsonObject): void {
  if (type === 'record') {
    const prompted = typeof source.script === 'string' && word !== 'audio_recorder';
    source.mode ??= word === 'teleprompter' || word === 'video' || prompted ? 'video' : 'audio';
  } else if (word === 'warning' || word === 'alert') {
    source.tone ??= 'warning';
  } else if (yesNoWords.includes(word)) {
    source.question ??= source.action ?? source.text ?? source.title;
    source.options ??= yesNoOptions;
  } else if (word === 'image' || word === 'audio') {
    source.kind ??= word;
  }
}

/** Written in place of leaving a property out. */
const noneWord = /^(?:no|none|never|once|off|false)?$/;

/** The catalog properties that the source holds, each in its declared form. What does not fit becomes a warning. */
function coerceProps(entry: CatalogEntry, source: JsonObject, warnings: BlockWarning[]): JsonObject {
  const props: JsonObject = {};
  for (const [name, prop] of Object.entries(entry.props)) {
    const written = source[name];
    if (!isGiven(written) || (prop.values && isNone(written))) continue;
    const value = name === 'fileId' ? fileIdOf(written) : coercePropValue(written, prop);
    if (value === undefined) {
      warnings.push(unknownValue(`dropped invalid "${name}"`, prop.values ? prop.called : false, written));
    } else if (prop.values && typeof value === 'string') {
      const word = meantWord(value, prop.values);
      if (word) props[name] = word;
      else warnings.push(unknownValue(`"${name}" must be one of ${prop.values.join('|')}`, prop.called, value));
    } else {
      props[name] = value;
    }
  }
  return props;
}

function isNone(written: unknown): boolean {
  return written === false || (typeof written === 'string' && noneWord.test(spelled(written)));
}

function coercePropValue(value: unknown, prop: PropSpec): unknown {
  switch (prop.type) {
    case 'string':
      return stringOf(value);
    case 'number': {
      const number = readNumber(value);
      return typeof number === 'number' ? number : undefined;
    }
    case 'boolean':
      return looseBoolean(value);
    case 'string[]': {
      const texts = scalarTexts(
        asList(value).map((it) => (isPlainObject(it) ? (it.text ?? it.label ?? it.title) : it)),
      );
      return texts.length > 0 ? texts : undefined;
    }
    case 'object':
      return isPlainObject(value) || typeof value === 'string' || typeof value === 'number' ? value : undefined;
    case 'object[]':
      return asList(value).filter((entry) => entry !== null);
    case 'any':
      return value;
  }
}

function stringOf(value: unknown): string | undefined {
  if (isPlainObject(value)) return typeof value.text === 'string' ? scalarText(value.text) : undefined;
  return scalarTexts(value).join('\n') || undefined;
}

function fileIdOf(value: unknown): string | undefined {
  const id = stringOf(value)?.toLowerCase();
  return isFileId(id) ? id : undefined;
}
