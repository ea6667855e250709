import { chosenLevels, lineLevels } from '../../../../../common/chats/line-levels.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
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
  return sectionOf([
    ...chosenLevels.map((as) => {
      const { how, effect, effectOnAgents, icon } = lineLevels[as].chosen;
      return {
        label: `${verb} ${how}`,
        description: presentTexts([effect, hasAgents && effectOnAgents]).join('; ') || undefined,
        icon,
        checked: level === as,
        onSelect: () => (possible ? submit(as) : updateDraft(chatId, { level: level === as ? 'normal' : as })),
      };
    }),
    canCall('messages.schedule') && {
      label: 'Schedule…',
      description: 'Later, or on repeat',
      icon: 'clock',
      checked: scheduling,
      onSelect: () => openScheduleMode(chatId),
    },
  ]);
}
