// The files that one mini-app block has handed back.

import { isFileId } from '../../../../common/ids.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { appAnchor } from '../../../../common/tasks/app-anchor.ts';
import type { Services } from '../../../services.ts';
import { appFilesNamespace } from '../stores/chat-dependents.ts';
import { reclaimFiles } from './line-files.ts';

interface BlockFiles {
  ids: string[];
  bytes: number;
}

export function readBlockFiles(stored: unknown): BlockFiles {
  const { ids, bytes } = isPlainObject(stored) ? stored : { ids: [], bytes: 0 };
  return {
    ids: Array.isArray(ids) ? ids.filter(isFileId) : [],
    bytes: typeof bytes === 'number' && Number.isFinite(bytes) && bytes > 0 ? bytes : 0,
  };
}

export function blockFilesOf(services: Services, messageId: string, index: number): BlockFiles {
  return readBlockFiles(services.kv.get(appFilesNamespace, `${messageId}:${index}`));
}

export function saveBlockFiles(
  services: Pick<Services, 'clock' | 'kv'>,
  messageId: string,
  index: number,
  files: BlockFiles,
): void {
  services.kv.set(appFilesNamespace, `${messageId}:${index}`, files, services.clock.now());
}

/** When a mini-app to-do ends: forgets its block's files, and gives up those its answer does not keep. */
export function releaseBlockFiles(services: Services, widget: unknown, keep: readonly string[] = []): void {
  const anchor = appAnchor(widget);
  if (!anchor) return;
  const { ids } = blockFilesOf(services, anchor.messageId, anchor.index);
  services.kv.delete(appFilesNamespace, `${anchor.messageId}:${anchor.index}`);
  reclaimFiles(services, () => ids.filter((id) => !keep.includes(id)), 'mini-app files');
}

/** The files of a block that an answer names, or all its files when the answer names none. */
export function referencedFileIds(answer: unknown, ids: readonly string[]): string[] {
  const written = JSON.stringify(answer) ?? '';
  const named = ids.filter((id) => written.includes(id));
  return named.length > 0 ? named : [...ids];
}
