import type { UiBlock } from '../../../../../../../common/blocks/block.ts';
import { blockSpec } from '../../../../../../../common/blocks/catalog/block-catalog.ts';
import { firstText } from '../../../../../../../common/blocks/values/loose-values.ts';

/** The types whose own name is not the word for them. */
const words = new Map([
  ['stats', 'numbers'],
  ['compare', 'comparison'],
  ['callout', 'note'],
  ['record', 'recorder'],
  ['approve', 'approval'],
  ['confirm', 'step'],
]);

export function blockLabel(type = ''): string {
  return words.get(type) ?? blockSpec(type)?.type ?? 'block';
}

/** What the block asks or says, in its own words where it has any. */
export function blockTitle(block: UiBlock): string {
  return firstText(block, ['question', 'title', 'action', 'label', 'text', 'instructions', 'caption']) ?? 'Untitled';
}
