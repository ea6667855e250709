import type { AskBlock, UiBlock } from '../block.ts';
import { askEntries } from './ask-entries.ts';
import type { CatalogEntry } from './catalog-entry.ts';
import { displayEntries } from './display-entries.ts';

export const blockCatalog: readonly CatalogEntry[] = [...displayEntries, ...askEntries];

export const askBlockTypes: ReadonlySet<string> = new Set(askEntries.map(({ type }) => type));

/** By the exact type only; `resolveBlockType` knows the other words. */
export function blockSpec(type: string): CatalogEntry | undefined {
  return blockCatalog.find((entry) => entry.type === type);
}

export function isAskBlock(block: UiBlock): block is AskBlock {
  return askBlockTypes.has(block.type);
}

/** The types of one kind that agents are told about in a prompt tier. */
export function offeredBlocks(kind: CatalogEntry['kind'], tier: CatalogEntry['tier']): CatalogEntry[] {
  return blockCatalog.filter(
    (entry) => entry.kind === kind && !entry.legacy && (tier === 'full' || entry.tier === 'lite'),
  );
}
