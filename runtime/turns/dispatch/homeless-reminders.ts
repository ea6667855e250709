import { humanId, isOtherHuman } from '../../../common/ids.ts';
import { originScheduleId } from '../../../common/origin.ts';
import { guarded } from '../../../machine/log/log.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { colleaguesIn } from '../../visibility/whose-words.ts';
import { isReminder } from './reminders-first.ts';

/** A reminder whose chat is gone, or that the agent has left, comes in the agent's 1:1 with whoever wanted it. */
export function takeHome(services: Services, due: readonly Wake[]): void {
  const { chats, db, wakes } = services;
  const isHomeless = ({ agentId, conversationId }: Wake) =>
    conversationId !== undefined && !chats.isMember(conversationId, agentId);
  for (const wake of due.filter((one) => isReminder(one) && isHomeless(one))) {
    const note = [wake.note, whyHere(services, wake)].filter(Boolean).join('\n\n');
    db.tx(() => {
      wakes.done([wake.id]);
      wakes.wake({ ...wake, note, conversationId: homeOf(services, wake) });
    });
  }
}

/** Nothing when they have left the company, or wrote from outside: the agent then decides whom it tells. */
function homeOf(services: Services, { agentId, wokenBy }: Wake): string | undefined {
  const colleagues = colleaguesIn(wokenBy);
  const person = colleagues.length > 0 ? colleagues.find(isOtherHuman) : humanId;
  const open = () => person && openDirectChat(services, agentId, person);
  return guarded(services.log, 'no 1:1 for a reminder', open, { agentId }) || undefined;
}

function whyHere(services: Services, { agentId, conversationId = '', origin }: Wake): string {
  const { payload } = services.scheduler.get(originScheduleId(origin) ?? '') ?? {};
  // Whose it was, it says itself.
  if (payload?.left) return '';
  const isGone = !services.chats.get(conversationId);
  const title = isGone ? payload?.chatGone : chatTitleOf(services, conversationId, agentId);
  const chat = `the chat${title ? ` "${title}"` : ''} in which I set this`;
  return isGone ? `${chat[0]?.toUpperCase()}${chat.slice(1)} was deleted.` : `I am no longer in ${chat}.`;
}
