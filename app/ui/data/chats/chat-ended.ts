import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { takesPart } from '../taking-part.ts';
import { workState } from '../work-state.ts';
import { activeMembers } from './chat-members.ts';

type Ending = Pick<ChatSummary, 'members' | 'settings' | 'ofCompany' | 'ofOthers' | 'deserted' | 'task'>;

/** Why the person writes nothing there. Nothing for a chat that goes on with them. */
export function endOfChat(chat: Ending): string | undefined {
  if (!takesPart(chat))
    return workState.value?.isBack
      ? pcText('Nobody gets what you write here before Tamsel has restarted on this PC.')
      : pcText('This PC is no longer in the company, so nobody would get what you write here.');
  if (chat.ofOthers) return 'This chat is between two others. You can read it.';
  const isIn = activeMembers(chat).some(({ memberId }) => memberId === humanId);
  if (chat.ofCompany && !isIn && !chat.task)
    return 'You are no longer in this chat, so nobody would get what you write here.';
  // Whoever takes up a task, or comes to the company, joins its room.
  const mayFill = chat.task || chat.settings.room || chat.settings.system;
  return chat.deserted && isIn && !mayFill ? 'This chat has ended: nobody else is in it any more.' : undefined;
}
