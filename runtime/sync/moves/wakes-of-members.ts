import type { EachField } from '../../../common/columns.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import type { Unsigned, Wake, WakeRequest } from '../../tasks/wakes/wake.ts';
import { wordsOfMeant } from '../../turns/input/words-of.ts';
import { canBeTriedAgain, tryAgainWake } from '../../turns/try-again.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import { wordsFor } from '../../visibility/whose-words.ts';
import { agentsClosedTo } from '../../visibility/works-with-agent.ts';
import { isOfCompany } from '../members/companys-part.ts';

type Chats = Pick<Services, 'db' | 'chats'>;

/**
 * What a colleague's PC may wake an agent for: new lines of a chat that both are in, and another try at its answer there. What it says beside that is no word
 * of this side, nor may it name a wake that others are to send. Whose the lines are is read here: it also passes on what the
 * owner wrote. Where none is meant for the agent, the turn has the colleague's rights.
 */
export function wakeByMember(
  services: Services,
  personId: string | undefined,
  { agentId, reason, conversationId, coalesceKey }: Unsigned<WakeRequest>,
): WakeRequest | undefined {
  if (!personId || !conversationId || !isTheirChat(services, personId, agentId, conversationId)) return undefined;
  // Their PC does not know with whom they may work.
  if (agentsClosedTo(services, personId, conversationId, services.chats.members(conversationId)).includes(agentId))
    return undefined;
  const isAnswer = (line: Message) => line.authorId === agentId;
  const answer = reason === 'manual' && services.chats.messages(conversationId, { limit: 200 }).findLast(isAnswer);
  if (answer && canBeTriedAgain(answer))
    return { ...tryAgainWake(answer, knownMemberName(services, personId)), wokenBy: wordsFor([personId]) };
  const wokenBy = wordsOfMeant(services, agentId, conversationId) ?? wordsFor([personId]);
  return { agentId, reason: 'message', conversationId, coalesceKey, wokenBy };
}

/**
 * What the company's PC may wake an agent for on a member's: new lines of a chat that it gave. Whose they are is read here,
 * where another is the owner.
 */
export function wakeByCompany(
  services: Services,
  { agentId, conversationId = '', coalesceKey, dueAt, trips }: Unsigned<WakeRequest>,
): Unsigned<WakeRequest> | undefined {
  const isTheirs = services.chats.isMember(conversationId, agentId) && isOfCompany(services, conversationId);
  return isTheirs ? { agentId, reason: 'message', conversationId, coalesceKey, dueAt, trips } : undefined;
}

/**
 * What a colleague's PC learns of a wake for an agent that works there: that there are new lines in a chat of theirs. Whose
 * they are it reads there, where another is the owner.
 */
export function wakeForMember(
  services: Chats,
  personId: string | undefined,
  { id, agentId, conversationId, coalesceKey, dueAt, createdAt, claimedAt, attempts, idleReturns, trips }: Wake,
): Unsigned<Wake> | undefined {
  if (!personId || !isTheirChat(services, personId, agentId, conversationId)) return undefined;
  const about = { agentId, reason: 'message', conversationId, coalesceKey, trips } as const;
  const untold = { taskId: undefined, note: undefined, origin: undefined, wokenBy: undefined };
  return { ...about, ...untold, id, dueAt, createdAt, claimedAt, attempts, idleReturns } satisfies EachField<
    Unsigned<Wake>
  >;
}

/** On that member's PC, the agent hears no other chats. */
export function isTheirChat({ db, chats }: Chats, personId: string, agentId: string, chatId = ''): boolean {
  return colleagueChatAccess(db, personId, chatId)?.member !== undefined && chats.isMember(chatId, agentId);
}
