import { externalSafeName } from '../../../common/chats/external-ids.ts';
import { OstrelError } from '../../../common/errors.ts';
import { type Params, readString, rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { systemId } from '../../../common/ids.ts';
import type { ExternalScope } from '../../../common/rpc.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { connectorPrefix } from '../../org/external/connector-prefix.ts';
import type { Services } from '../../services.ts';

/** The member id of a sender behind a connector, who joins with their first line and is known by their key alone. */
export function senderMember({ chats }: Services, { conversationId, memberId }: ExternalScope, sender: Params): string {
  rejectUnknownParams(sender, ['key', 'name'], 'as');
  const key = readString(sender, 'key', { max: 64 });
  if (!/^[\w.@+-]+$/.test(key)) rejectParam('as.key', 'letters, digits and . _ @ + - only');

  const prefix = `${connectorPrefix(memberId)}${sha256Hex(key).slice(0, 16)}:`;
  const known = chats.conversationStore.members(conversationId, true).filter((it) => it.memberId.startsWith(prefix));
  const current = known.find(({ leftAt }) => leftAt === undefined);
  if (current) return current.memberId;
  if (known.length > 0) {
    const details = { reason: 'removed', key };
    throw new OstrelError('forbidden', 'The person removed this sender from the chat.', { details });
  }

  const id = prefix + externalSafeName(readString(sender, 'name', { max: 200 }), 'Sender');
  chats.setMembers(conversationId, { add: [id] }, systemId);
  return id;
}
