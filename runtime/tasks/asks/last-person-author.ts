import { hasSecretField } from '../../../common/blocks/ask-rules.ts';
import { isPersonId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** The colleague whom an ask at this place of a chat goes to; nothing when it goes to the owner, as every secret does. */
export function lastPersonAuthor(
  { chats, log }: Services,
  chatId: string,
  seq: number,
  widget?: JsonObject,
): string | undefined {
  if (widget && hasSecretField(widget)) return undefined;
  return guarded(log, 'last author not looked up', () => {
    const author = chats.messageStore.lastHumanAuthor(chatId, seq);
    return author && isPersonId(author) && chats.isMember(chatId, author) ? author : undefined;
  });
}
