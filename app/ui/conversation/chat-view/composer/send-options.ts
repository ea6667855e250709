import type { MessageLevel } from '../../../../../common/records/message.ts';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { agentMembers } from '../../../data/chats/chat-members.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { openScheduleMode } from './schedule/open-schedule-mode.ts';
import type { Submit } from './use-submit.ts';

/** A level sends at once when there is something to send; else it is kept for the line to come. */
export function sendOptions(chat: Chat, { possible, scheduling, submit }: Submit): MenuSection {
  const { id: chatId } = chat;
  const { level } = draftOf(chatId);
  const hasAgents = agentMembers(chat).length > 0;
  const verb = scheduling ? 'Schedule' : 'Send';
  const atLevel = (as: MessageLevel) => ({
    checked: level === as,
    onSelect: () => (possible ? submit(as) : updateDraft(chatId, { level: level === as ? 'normal' : as })),
  });
  return sectionOf([
    {
      label: `${verb} as important`,
      description: hasAgents ? 'Reaches agents at work right away' : undefined,
      icon: 'megaphone',
      ...atLevel('important'),
    },
    {
      label: `${verb} silently`,
      description: hasAgents ? 'No notification; wakes only @mentions' : 'No notification',
      icon: 'bell-slash',
      ...atLevel('silent'),
    },
    canCall('messages.schedule') && {
      label: 'Schedule…',
      description: 'Later, or on repeat',
      icon: 'clock',
      checked: scheduling,
      onSelect: () => openScheduleMode(chatId),
    },
  ]);
}
