import { dirname, resolve } from 'node:path';
import type { OldProfileNote } from '../../../../common/records/old-profile-note.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { currentSchema, oldestSchema } from '../../../storage/data-file/schema-version.ts';
import { OldDatabase } from '../take/old-database.ts';

/** Whether the desktop app could swap the set-aside folder back in, and this version would then open it. */
export async function canBringBack({ paths }: Services, { path }: OldProfileNote): Promise<boolean> {
  if (samePath(path, paths.data) || !samePath(dirname(resolve(path)), dirname(paths.data))) return false;
  const old = await OldDatabase.open(path, paths.temp).catch(() => undefined);
  try {
    const schema = old?.schema() ?? 0;
    return schema >= oldestSchema && schema <= currentSchema;
  } catch {
    return false;
  } finally {
    await old?.close();
  }
}

export async function bringOldDataBack({ host, log }: Services): Promise<void> {
  if (!host.repairBringBack) return log.warn('old data: bringing the folder back needs the desktop app');
  log.info('old data: the person chose to bring the folder back; Tamsel restarts');
  await guardedAsync(log, 'old data: could not prepare to bring the folder back', () =>
    host.repairBringBack?.(currentSchema),
  );
}
