import { dropUndefined } from '../../columns.ts';
import type { BlockFailure, BlockResult } from '../block.ts';
import { askBlockTypes } from '../catalog/block-catalog.ts';
import { LenientJsonError } from '../json/dialect.ts';
import { parseLenientJson } from '../json/parse-lenient-json.ts';
import { uiLimits, utf8Bytes } from '../limits.ts';
import { normalizeBlock } from '../normalize/normalize-block.ts';

const languageLine = /^\s*(?:json5?|jsonc|ui)[ \t]*\r?\n/i;
const typeEntry = /\b(?:type|component|widget)["'“”]?\s*[:=]\s*["'“”„]([a-z_ -]{2,30})["'“”]/i;

/** One result for each block of a ui fence, and always at least one. */
export function parseUiFence(body: string, closed = true): BlockResult[] {
  if (utf8Bytes(body) > uiLimits.uiJsonBytes) return [fenceFailure('block larger than 64 KB', body)];
  let values: unknown[];
  try {
    values = uiFenceValues(body).flat();
  } catch (error) {
    const invalid = error instanceof LenientJsonError ? `invalid JSON: ${error.message}` : 'invalid JSON';
    return [fenceFailure(closed ? invalid : 'block cut off (fence not closed)', body)];
  }
  if (values.length === 0) return [fenceFailure('empty block', body)];
  return values.map((value) => {
    const result = normalizeBlock(value);
    return result.ok ? result : { ...result, source: values.length > 1 ? JSON.stringify(value, null, 2) : body };
  });
}

/** The JSON values of a ui fence as they were written. Throws when they cannot be read. */
export function uiFenceValues(body: string): unknown[] {
  return parseLenientJson(body.replace(languageLine, ''));
}

/** The type word of a block that cannot be read, or not yet. */
export function sniffBlockType(text: string): string | undefined {
  return typeEntry.exec(text)?.[1]?.trim().toLowerCase() || undefined;
}

function fenceFailure(error: string, source: string): BlockFailure {
  const type = sniffBlockType(source);
  return dropUndefined({ ok: false, error, type, ask: type !== undefined && askBlockTypes.has(type), source });
}
