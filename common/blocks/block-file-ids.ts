import { isFileId } from '../ids.ts';
import type { UiBlock } from './block.ts';
import { uiBlocksOf } from './message/message-blocks.ts';

/** How deep tabs may lie in tabs. */
export const maxTabDepth = 3;

export interface FileRef {
  source?: unknown;
  fileId?: unknown;
}

/** The stored files that the ui blocks of a text name. */
export function blockFileIds(text: string): string[] {
  if (!/[0-9a-f]{64}/.test(text)) return [];
  return [...new Set(fileRefsIn(text).flatMap(({ source, fileId }) => [fileId, source].filter(isFileId)))];
}

export function fileRefsIn(text: string): FileRef[] {
  return uiBlocksOf(text).flatMap(({ block }) => blockFileRefs(block, 0));
}

function blockFileRefs(block: UiBlock, depth: number): FileRef[] {
  switch (block.type) {
    case 'media': {
      const items = block.items?.map(({ src, url, fileId }) => ({ source: src ?? url, fileId })) ?? [];
      return [{ source: block.src, fileId: block.fileId }, ...items];
    }
    case 'file':
      return [{ source: block.path, fileId: block.fileId }];
    case 'record':
      return [{ source: block.video, fileId: block.fileId }];
    case 'cards':
      return block.items.map(({ image }) => ({ source: image }));
    case 'tabs':
      if (depth >= maxTabDepth) return [];
      return block.tabs.flatMap((tab) => tab.blocks).flatMap((inner) => blockFileRefs(inner, depth + 1));
    default:
      return [];
  }
}
