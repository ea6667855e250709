import { hasMember } from '../../../../../../common/chats/members.ts';
import { humanId, isPersonId } from '../../../../../../common/ids.ts';
import type { Sent } from '../../../../../../common/methods/methods.ts';
import { confirmDialog } from '../../../../controls/layers/ask.ts';
import { runOrNotify } from '../../../../controls/notices/toasts.ts';
import { activeMembers } from '../../../../data/chats/chat-members.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { offer, type RecordItem } from '../../../../data/may-change.ts';
import { seesAsColleague } from '../../../../data/owned.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../../foundation/link/session.ts';

export async function updateChatMembers(
  { id }: Chat,
  change: Omit<Sent<'chats.members'>, 'id'>,
  failureTitle: string,
): Promise<void> {
  await runOrNotify(() => rpc.call('chats.members', { id, ...change }), failureTitle);
}

interface Removal {
  name: string;
  description?: string;
  /** What the question says will follow. */
  body: string;
  failure?: string;
}

export function removeMemberItem(chat: Chat, memberId: string, removal: Removal): RecordItem | false {
  const { name, description, body, failure = 'Could not remove the member' } = removal;
  async function onSelect(): Promise<void> {
    if (await confirmDialog({ title: `Remove ${name}?`, body, confirmLabel: 'Remove', danger: true }))
      await updateChatMembers(chat, { remove: [memberId] }, failure);
  }
  return offer(chat, 'chats.members', { label: 'Remove from chat', description, danger: true, onSelect });
}

/** A colleague changes the members of a chat they started, or whose starter was a colleague who has left. */
export function canChangeMembers(chat: Chat): boolean {
  const person = session.value?.person;
  const starterLeft = isPersonId(chat.createdBy) && !hasMember(activeMembers(chat), chat.createdBy);
  return (
    canCall('chats.members') &&
    (!seesAsColleague(chat) || person?.role === 'ceo' || chat.createdBy === humanId || starterLeft)
  );
}
