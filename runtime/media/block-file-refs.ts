import type { UiBlock } from '../../common/blocks/block.ts';
import { uiBlocksOf } from '../../common/blocks/message/message-blocks.ts';
import { isFileId } from '../../common/ids.ts';
import { pathOf } from './blocks/deliverable-paths.ts';
import { maxTabDepth } from './blocks/file-slots.ts';

interface FileRef {
  source?: unknown;
  fileId?: unknown;
}

/** The stored files that the ui blocks of a text name. */
export function blockFileIds(text: string): string[] {
  if (!/[0-9a-f]{64}/.test(text)) return [];
  return [...new Set(fileRefsIn(text).flatMap(({ source, fileId }) => [fileId, source].filter(isFileId)))];
}

/** Whether a block names a stored file or a path, which has to be checked or stored before anybody sees the text. */
export function hasFileRefs(text: string): boolean {
  if (!/```|~~~/.test(text)) return false;
  return fileRefsIn(text).some(
    ({ source, fileId }) => fileId !== undefined || isFileId(source) || pathOf(source) !== undefined,
  );
}

/** Whether a block still names a file by its path alone. */
export function hasUnstoredFiles(text: string): boolean {
  const isPath = ({ source, fileId }: FileRef) => !fileId && !isFileId(source) && pathOf(source) !== undefined;
  return /```|~~~/.test(text) && fileRefsIn(text).some(isPath);
}

function fileRefsIn(text: string): FileRef[] {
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
