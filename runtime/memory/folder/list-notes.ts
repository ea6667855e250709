import { batchesOf } from '../../../common/batches.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import type { MemoryFolder } from './memory-folder.ts';
import { fileBatch } from './note-files.ts';
import { noteItem } from './note-item.ts';

/** Lists and searches see only so many of the newest notes. */
export const maxNotesRead = 5000;

type Filter = (item: KnowledgeItem) => boolean;

/** The newest notes under the folders that pass the filter. */
export async function listNotes(
  memory: MemoryFolder,
  folders: readonly string[],
  filter: Filter,
  count: number,
): Promise<KnowledgeItem[]> {
  const items: KnowledgeItem[] = [];
  for (const batch of batchesOf(await memory.filesAsync(folders, maxNotesRead), fileBatch)) {
    if (items.length >= count) break;
    const notes = await Promise.all(batch.map(({ rel }) => memory.readAsync(rel)));
    items.push(...notes.flatMap((note) => (note ? noteItem(note) : [])).filter(filter));
  }
  return items.slice(0, count);
}

export function listNotesSync(
  memory: MemoryFolder,
  folders: readonly string[],
  filter: Filter,
  count: number,
): KnowledgeItem[] {
  const items: KnowledgeItem[] = [];
  for (const { rel } of memory.files(folders, maxNotesRead)) {
    if (items.length >= count) break;
    const note = memory.read(rel);
    const item = note && noteItem(note);
    if (item && filter(item)) items.push(item);
  }
  return items;
}

export function newestItemFirst(a: KnowledgeItem, b: KnowledgeItem): number {
  return b.recordedAt - a.recordedAt || compareText(b.id, a.id);
}
