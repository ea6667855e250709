import { maxTabDepth } from '../../../common/blocks/block-file-ids.ts';
import { normalizeBlock } from '../../../common/blocks/normalize/normalize-block.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asObject, asObjects, trimmed } from '../../../common/json.ts';

/** One place in a block, as the agent wrote it, that can name a file. */
export interface FileSlot {
  holder: JsonObject;
  /** The field with the path, when there is one. */
  key?: string;
  /** Without it the id takes the place of the path. */
  idKey?: 'fileId';
  /** It gets a `kind` from the stored file's type. */
  kind?: boolean;
  /** A relative path is made absolute. */
  absolute?: boolean;
}

export function fileSlots(value: unknown, depth = 0): FileSlot[] {
  const checked = normalizeBlock(value, { nested: depth > 0 });
  const block = asObject(value);
  switch (checked.ok && checked.block.type) {
    case 'media':
      return [
        slotOf(block, ['src', 'url', 'path', 'file']),
        ...asObjects(block.items).map((item) => slotOf(item, ['src', 'url'])),
      ].map((slot) => ({ ...slot, idKey: 'fileId', kind: true }));
    case 'file':
      return [{ ...slotOf(block, ['path', 'file', 'src', 'url']), idKey: 'fileId', absolute: true }];
    case 'record':
      return [{ ...slotOf(block, ['video']), idKey: 'fileId' }];
    case 'cards':
      return asObjects(block.items ?? block.cards ?? block.links).map((item) => slotOf(item, ['image']));
    case 'tabs':
      return asObjects(depth < maxTabDepth ? (block.tabs ?? block.items) : [])
        .flatMap((tab) => (Array.isArray(tab.blocks) ? tab.blocks : [tab.block ?? tab.content]))
        .flatMap((inner) => fileSlots(inner, depth + 1));
    default:
      return [];
  }
}

function slotOf(holder: JsonObject, keys: string[]): FileSlot {
  return { holder, key: keys.find((key) => trimmed(holder[key])) };
}
