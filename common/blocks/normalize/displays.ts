import { clamp } from '../../clamp.ts';
import type { JsonObject } from '../../json.ts';
import type { BlockWarning } from '../block.ts';
import { firstText, objectList, scalarText } from '../values/loose-values.ts';
import { readNumber } from '../values/numbers.ts';
import type { Draft, Normalized } from './normalizer.ts';

export function callout(block: Draft<'callout'>, source: JsonObject): Normalized<'callout'> {
  return {
    tone: block.tone ?? 'info',
    text: block.text ?? firstText(source, ['message', 'body', 'content', 'description']),
  };
}

export function media(block: Draft<'media'>, source: JsonObject): Normalized<'media'> {
  const src = block.src ?? firstText(source, ['url', 'path', 'file']) ?? block.fileId;
  const items = block.items && objectList(block.items, 'src').filter((item) => firstText(item, ['src', 'url']));
  return src || items?.length ? { ...block, src, items } : '"src" missing';
}

export function file(block: Draft<'file'>, source: JsonObject): Normalized<'file'> {
  const path = block.path ?? firstText(source, ['file', 'src', 'url']);
  return path || block.fileId ? { ...block, path } : '"path" missing';
}

export function progress(
  block: Draft<'progress'>,
  source: JsonObject,
  warnings: BlockWarning[],
): Normalized<'progress'> {
  const label = block.label ?? firstText(source, ['text', 'title', 'name']);
  const share = block.value === undefined ? undefined : readShare(block.value);
  if (block.value !== undefined && share === undefined) warnings.push({ text: 'dropped invalid "value"' });
  return { ...block, label, value: share };
}

/** 0.25, 25, "25 %", "1/4" and "1 of 4" are a quarter. */
function readShare(written: unknown): number | undefined {
  const [, part, whole] = /^\s*(\d+)\s*(?:\/|of)\s*(\d+)\s*$/.exec(scalarText(written) ?? '') ?? [];
  const number = whole ? Number(part) / Number(whole) : readNumber(written);
  if (typeof number !== 'number' || !Number.isFinite(number)) return undefined;
  return clamp(number > 1 && !whole ? number / 100 : number, 0, 1);
}
