import { maxLineSecrets } from '../../../common/chats/line-limits.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { readOptionalIdList, rejectParam } from '../../../common/fields/params.ts';
import type { Services } from '../../services.ts';

/** The `secrets` of a line. */
export function readChatSecretIds(services: Services, chatId: string, secrets: unknown): string[] {
  const ids = readDraftSecretIds(services, chatId, secrets);
  if (ids.every((id) => services.secrets.find(id))) return ids;
  return throwBadRequest(
    'A message carries only secrets captured in this chat, and one of these was deleted. Remove the secrets, and add again what is needed.',
  );
}

/**
 * The `secrets` of a draft, which may have been deleted since: whoever sends it is told so. Naming a secret of another chat
 * would hand it to this chat's members.
 */
export function readDraftSecretIds(services: Services, chatId: string, secrets: unknown): string[] {
  const ids = readOptionalIdList({ secrets }, 'secrets', maxLineSecrets) ?? [];
  const existing = ids.flatMap((id) => services.secrets.find(id) ?? []);
  const areOfChat = existing.every(({ row }) => row.conversationId === chatId);
  return areOfChat ? ids : rejectParam('secrets', 'secrets captured in this chat');
}
