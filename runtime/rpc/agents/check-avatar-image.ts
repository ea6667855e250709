import { OstrelError } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import type { ChatCallerView } from '../callers/chat-caller.ts';

/** Whatever is somebody's face opens to the whole company, so a colleague names none that is hidden from them. */
export function checkAvatarImage(
  { db, files }: Pick<Services, 'db' | 'files'>,
  { colleague }: ChatCallerView,
  avatar: unknown,
  param: string,
): void {
  if (!isPlainObject(avatar) || avatar.kind !== 'image') return;
  const fileId = String(avatar.value);
  const isOpen = isFileId(fileId) && (!colleague || colleagueMaySeeFile(db, colleague.id, fileId));
  if (isOpen && files.get(fileId)?.mime.startsWith('image/')) return;
  throw new OstrelError('bad_request', 'Choose an uploaded image for the avatar.', { details: { param } });
}
