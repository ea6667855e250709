import { clamp } from '../../clamp.ts';
import type { JsonObject } from '../../json.ts';
import { firstText, objectList } from '../values/loose-values.ts';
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

export function progress(block: Draft<'progress'>, source: JsonObject): Normalized<'progress'> {
  const label = block.label ?? firstText(source, ['text', 'title', 'name']);
  if (block.value === undefined) return { ...block, label };
  const fraction = block.value > 1 ? block.value / 100 : block.value;
  return { ...block, label, value: clamp(fraction, 0, 1) };
}
