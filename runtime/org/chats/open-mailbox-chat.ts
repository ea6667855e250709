import { mailboxLabel } from '../../../common/connectors/mailbox-label.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import { appSource } from '../../../common/origin.ts';
import { type Conversation, conversationFromRow } from '../../../common/records/conversation.ts';
import type { Services } from '../../services.ts';
import { mailboxesOfChat } from '../../tasks/mailbox-chat.ts';
import { asCrowd } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, isForSame } from '../../visibility/colleague-turn.ts';

/** Where the agent and the owner speak about what came into these mailboxes, if they have done so. */
export function mailboxChatOf(
  { db }: Pick<Services, 'db'>,
  agentId: string,
  mailboxes: readonly string[],
): Conversation | undefined {
  const rows = db.all(
    `SELECT c.* FROM members a
     CROSS JOIN members owner ON owner.conversation_id = a.conversation_id AND owner.member_id = ? AND owner.left_at IS NULL
     CROSS JOIN conversations c ON c.id = a.conversation_id
     WHERE a.member_id = ? AND a.left_at IS NULL AND c.settings ->> '$.mailboxes' IS NOT NULL
     ORDER BY c.created_at, c.id`,
    [humanId, agentId],
  );
  const idsOf = ({ settings }: Conversation) => (settings.mailboxes ?? []).map(({ id }) => id);
  return rows.map(conversationFromRow).find((chat) => isForSame(idsOf(chat), mailboxes));
}

/** The same, made when it is first needed. */
export function openMailboxChat(
  services: Pick<Services, 'db' | 'chats' | 'apps'>,
  { run, crowd }: Pick<ColleagueView, 'run' | 'crowd'>,
): string {
  const found = mailboxChatOf(services, run.agentId, crowd);
  if (found) {
    services.chats.unarchive(found.id);
    return found.id;
  }
  const mailboxes = crowd.map((id) => ({ id, name: nameOf(services, id) }));
  return services.chats.create({
    title: mailboxes.map(({ name }) => name).join(', '),
    agentIds: [run.agentId],
    // Not the agent's to rename or put away.
    createdBy: systemId,
    // By the latter, versions before 0.3.50 keep it from other CEOs too.
    settings: { mailboxes, wasDirect: true },
  }).id;
}

/** What a mail's turn would tell the owner in another chat stands in this one. */
export function placeForOwner(services: Services, view: ColleagueView, chatId: string): string {
  const isOwners = view.isMail && services.chats.isMember(chatId, humanId);
  return isOwners && !isForSame(asCrowd(mailboxesOfChat(services, chatId)), view.crowd)
    ? openMailboxChat(services, view)
    : chatId;
}

function nameOf({ apps }: Pick<Services, 'apps'>, mailbox: string): string {
  const connector = apps.connectors().find(({ id }) => appSource(id) === mailbox);
  return connector ? mailboxLabel(connector) : mailbox.slice(appSource('').length);
}
