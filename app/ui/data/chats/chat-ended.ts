import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { takesPart } from '../taking-part.ts';
import { workState } from '../work-state.ts';
import { activeMembers } from './chat-members.ts';

type Ending = Pick<ChatSummary, 'members' | 'settings' | 'ofCompany' | 'deserted' | 'task'>;

/** Why nobody would get what is written there. Nothing for a chat that goes on. */
export function endOfChat(chat: Ending): string | undefined {
  if (!takesPart(chat))
    return workState.value?.isBack
      ? pcText('Nobody gets what you write here before Tamsel has restarted on this PC.')
      : pcText('This PC is no longer in the company, so nobody would get what you write here.');
  const isIn = activeMembers(chat).some(({ memberId }) => memberId === humanId);
  if (chat.ofCompany && !isIn && !chat.task)
    return 'You are no longer in this chat, so nobody would get what you write here.';
  // Whoever takes up a task, or comes to the company, joins its room.
  const mayFill = chat.task || chat.settings.room || chat.settings.system;
  return chat.deserted && isIn && !mayFill ? 'This chat has ended: nobody else is in it any more.' : undefined;
}
