import type { StoredFile } from '../../../common/records/stored-file.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

/** A page that is offline may send the line with it much later. */
const unnamedMs = 30 * dayMs;

/** Stores what a person has uploaded. What nothing names after a while goes again. */
export async function storeUpload(
  { files, clock }: Pick<Services, 'files' | 'clock'>,
  store: () => Promise<StoredFile>,
  keptMs = unnamedMs,
): Promise<StoredFile> {
  const before = clock.now();
  const file = await store();
  if (file.createdAt >= before) files.reclaim([file.id], before + keptMs);
  return file;
}
