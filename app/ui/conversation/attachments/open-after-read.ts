import type { PathRead } from '../../../../common/records/path.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { session } from '../../foundation/link/session.ts';
import { openAttachment } from './open-attachment.ts';

export type PathPlace = { path: string; device?: string };

/** Shows a copy of the file. Nothing is ever started: a folder is only shown on this PC. */
export async function openAfterRead(place: PathPlace, state: PathRead['state']): Promise<void> {
  if (state === 'missing') throw new Error(`There is nothing at ${place.path}.`);
  if (state === 'folder') {
    if (place.device || session.peek()?.kind !== 'owner') throw new Error('A folder opens only on its own PC.');
    await rpc.call('files.openPath', { path: place.path, reveal: true, anywhere: true });
    return;
  }
  const { id, name, mime, size } = await rpc.call('files.uploadPath', place);
  openAttachment({ fileId: id, name, mime, size });
}
