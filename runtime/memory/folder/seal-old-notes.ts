import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import type { MemoryFolder } from './memory-folder.ts';
import { hasSeal, sealFor } from './note-seal.ts';

const place = ['memory', 'sealed'] as const;
const oldNotes = 'memory.old-notes';

/**
 * Once for each data folder: until then the app's own notes look as if somebody else had written them. Where other PCs have the
 * notes too, the files stay as they are: a new version of each would stand against whatever was changed there meanwhile.
 */
export async function sealOldNotes(
  { kv, clock, log, pcs }: Pick<Services, 'kv' | 'clock' | 'log' | 'pcs'>,
  memory: MemoryFolder,
  changed: (path: string) => void,
): Promise<void> {
  if (kv.get(...place)) return;
  const isAlone = pcs.own().length === 0;
  const remember = (path: string) => {
    const text = memory.raw(path);
    if (text === undefined || hasSeal(text)) return false;
    keepOldNote({ kv }, text, clock.now());
    return true;
  };
  for (const { rel } of await memory.filesAsync([''], Infinity)) {
    const seal = () => (isAlone ? memory.sealOld(rel) : remember(rel)) && changed(rel);
    guarded(log, 'memory: an older note was not sealed', seal, { rel });
    await nextRound();
  }
  kv.set(...place, true, clock.now());
}

/** With this text it counts as the app's own, as it did before there were seals. */
export function keepOldNote({ kv }: Pick<Services, 'kv'>, text: string, now: number): void {
  kv.set(oldNotes, sealFor(text), true, now);
}

export function isOldNote({ kv }: Pick<Services, 'kv'>, seal: string): boolean {
  return kv.has(oldNotes, seal);
}
