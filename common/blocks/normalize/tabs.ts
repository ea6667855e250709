import { isPlainObject, type JsonObject } from '../../json.ts';
import type { BlockResult, BlockWarning, DisplayBlock, Tab } from '../block.ts';
import { firstText, objectList, scalarText } from '../values/loose-values.ts';
import type { Draft, Normalized, NormalizeNested } from './normalizer.ts';

export function tabs(
  block: Draft<'tabs'>,
  source: JsonObject,
  warnings: BlockWarning[],
  normalize: NormalizeNested,
): Normalized<'tabs'> {
  const nested: NormalizeNested = (value) => {
    const result = normalize(value);
    if (result.ok) warnings.push(...result.warnings);
    return result;
  };
  const all = objectList(block.tabs ?? source.items, 'label').map((tab) => readTab(tab, nested));
  return { tabs: all.filter(({ label }) => label) };
}

function readTab(tab: JsonObject, nested: NormalizeNested): Tab {
  const blocks = writtenBlocks(tab).map(nested).map(shownBlock);
  const text = scalarText(typeof tab.content === 'string' ? tab.content : tab.text);
  if (text) blocks.unshift({ type: 'callout', tone: 'info', text });
  return { label: firstText(tab, ['label', 'title', 'name']) ?? '', blocks };
}

function writtenBlocks({ blocks, block, content }: JsonObject): unknown[] {
  if (Array.isArray(blocks)) return blocks;
  if (block) return [block];
  return isPlainObject(content) ? [content] : [];
}

function shownBlock(result: BlockResult): DisplayBlock {
  // A nested ask fails, so what passes only displays.
  if (result.ok) return result.block as DisplayBlock;
  return { type: 'callout', tone: 'warning', text: `Couldn't display: ${result.error}` };
}
