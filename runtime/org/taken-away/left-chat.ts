import { memberKindOf } from '../../../common/chats/members.ts';
import type { Services } from '../../services.ts';
import { seeToOwn, seeToShared } from './what-follows.ts';

interface Left {
  chatId: string;
  memberId: string;
  by?: string;
}

/** A member was taken out of a chat, or left it, on this PC. */
export function seeToLeft(services: Services, left: Left): void {
  seeToLeftElsewhere(services, left);
  const { chatId, memberId } = left;
  if (memberKindOf(memberId) === 'agent') seeToShared(services, 'agentsPlace', { chatId, agentId: memberId });
  else seeToShared(services, 'personsPlace', { chatId, personId: memberId });
}

export function seeToLeftElsewhere(services: Services, { chatId, memberId, by }: Left): void {
  if (memberKindOf(memberId) === 'agent') seeToOwn(services, 'agentsPlace', { chatId, agentId: memberId, by });
  else seeToOwn(services, 'personsPlace', { chatId, personId: memberId });
}
