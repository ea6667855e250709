import { errorText } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { safePathPart } from '../../../../machine/files/safe-file-name.ts';
import type { Services } from '../../../services.ts';
import { restoredAt } from '../../../storage/sync-units/restored.ts';
import type { MirrorHost } from './mirrored-tree.ts';

/** What is the same for all mirrored files of this PC. */
export function mirrorHost({
  numbers,
  clock,
  log,
  sync,
  kv,
  pcs,
}: Pick<Services, 'numbers' | 'clock' | 'log' | 'sync' | 'kv' | 'pcs'>): Pick<
  MirrorHost,
  'self' | 'id' | 'now' | 'restoredAt' | 'numbering' | 'label' | 'kept' | 'failed'
> {
  return {
    self: () => numbers.self()?.device ?? 0,
    id: (pc) => (pc === numbers.self()?.device ? pcs.self()?.id : numbers.device(pc)?.ref) ?? humanId,
    now: () => clock.now(),
    restoredAt: () => restoredAt(kv),
    numbering: () => sync.records.epoch,
    label: (pc) => deviceLabel({ numbers }, pc),
    kept: (path, copy) => log.warn('two PCs changed one file, so both versions are kept', { path, copy }),
    failed: (path, error) => log.info('synced file not read', { rel: path, error: errorText(error) }),
  };
}

/** A PC's name, fit for the name of a file. */
export function deviceLabel({ numbers }: Pick<Services, 'numbers'>, pc: number): string {
  const name = numbers.device(pc)?.name;
  return safePathPart(name ? cleanName(name) : `device ${pc}`);
}
