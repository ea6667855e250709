import { isMarked, withMarks } from '../../../common/records/note-marks.ts';
import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { storedSource } from '../words/said-by.ts';
import type { MemoryFolder } from './memory-folder.ts';
import type { MemoryNote } from './note-file.ts';

const place = ['memory', 'sealed'] as const;

/** Once for each data folder: until then the app's own notes look as if somebody else had written them. */
export async function sealOldNotes(
  { kv, clock, log }: Pick<Services, 'kv' | 'clock' | 'log'>,
  memory: MemoryFolder,
  changed: (path: string) => void,
): Promise<void> {
  if (kv.get(...place)) return;
  for (const { rel } of await memory.filesAsync([''], Infinity)) {
    guarded(log, 'memory: an older note was not sealed', () => memory.sealOld(rel, asOlder) && changed(rel), { rel });
    await nextRound();
  }
  kv.set(...place, true, clock.now());
}

/** Nobody knows who wrote such a file. Like all of an older version it stays open until the owner has answered. */
function asOlder(note: MemoryNote): MemoryNote {
  const { source = '', by } = note;
  return by || isMarked(source) ? note : { ...note, source: storedSource(withMarks(source, ['unknown'])) };
}
