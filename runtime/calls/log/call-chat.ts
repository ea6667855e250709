import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { OstrelError } from '../../../common/errors.ts';
import { systemId } from '../../../common/ids.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isClosedHere } from '../../sync/members/companys-part.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';

/** Where earlier versions kept the id of the calls chat, which other PCs then did not know for one. */
const earlierKey = ['calls', 'chat'] as const;

interface Joining {
  /** "person", "gate" or "agent:<id>": who asks for it. */
  by: string;
  purpose?: 'in' | 'knocking' | 'listening';
}

export function isCallsChat(services: Pick<Services, 'chats' | 'kv'>, chatId: string): boolean {
  return services.chats.get(chatId)?.settings.calls === true || earlierId(services) === chatId;
}

function earlierId({ kv }: Pick<Services, 'kv'>): string | undefined {
  return kv.get<{ id: string }>(...earlierKey)?.id;
}

/** The chat of calls for the whole team, or for agents that share no chat with the person. */
export function ensureCallsChat(services: Services, leadId: string): string {
  const { chats } = services;
  const earlier = earlierId(services);
  // PCs that were apart may have made one each.
  const [known] = chats.conversationStore
    .list()
    .filter(({ id, settings }) => (settings.calls || id === earlier) && chats.isMember(id, services.pcs.person()))
    .filter(({ id }) => !companyPcOf(services, id))
    .sort((a, b) => a.createdAt - b.createdAt);
  if (!known) {
    const settings = { calls: true };
    return chats.create({
      title: 'Calls',
      agentIds: [leadId],
      createdBy: services.pcs.person(),
      lead: leadId,
      settings,
    }).id;
  }
  if (!known.settings.calls) chats.update(known.id, { settings: { calls: true } }, systemId);
  return known.id;
}

/** Lets the person into the call's chat where it is open to all, and refuses where they may not be. */
export function requireCallChat(services: Services, chatId: string): void {
  if (isClosedHere(services, chatId))
    throw new OstrelError('conflict', 'This PC was removed from the company. Its calls are on the other PCs.');
  const reason = whyNotPerson(services, chatId);
  if (reason === undefined) return;
  const details = { conversationId: chatId };
  throw new OstrelError('forbidden', `You cannot be in this call: ${reason}.`, { details });
}

/** Others talk there among themselves: their calls are shown to them alone. */
export function isOthersChat(services: Services, chatId: string): boolean {
  return !services.chats.conversationStore.member(chatId, services.pcs.person()) && !isOpenToAll(services, chatId);
}

function whyNotPerson(services: Services, chatId: string): string | undefined {
  const chat = services.chats.require(chatId);
  if (services.chats.isMember(chatId, services.pcs.person())) return undefined;
  if (isOpenToAll(services, chatId))
    return add(services, chatId, services.pcs.person(), systemId, true) ? undefined : 'could not be added to this room';
  return isDirectChat(chat) ? 'this 1:1 is not yours' : 'not a member of this group – a member adds you first';
}

/** Nothing when the member may be in the call of the chat, which may make it a member of the chat. */
export function whyNotInCall(
  services: Services,
  chatId: string,
  memberId: string,
  { by, purpose = 'in' }: Joining,
): string | undefined {
  const { chats } = services;
  if (chats.isMember(chatId, memberId)) return undefined;
  const chat = chats.get(chatId);
  if (!chat) return 'the chat of this call is not known here';
  const failed = 'could not be added to the chat of this call';
  if (isOpenToAll(services, chatId))
    return purpose !== 'in' || add(services, chatId, memberId, systemId, true) ? undefined : failed;
  if (isDirectChat(chat)) return 'this call is in a private 1:1 chat – start a group call';
  if (purpose === 'knocking') return undefined;
  if (by !== 'person') return 'not in this chat – ask the person to add it';
  return add(services, chatId, memberId, services.pcs.person(), false) ? undefined : failed;
}

/** Whether the agent may be in the call without a person's yes. */
export function isOpenTo(services: Services, chatId: string, agentId: string): boolean {
  return services.chats.isMember(chatId, agentId) || isOpenToAll(services, chatId);
}

function isOpenToAll(services: Services, chatId: string): boolean {
  return services.chats.get(chatId)?.settings.room === true || isCallsChat(services, chatId);
}

function add(services: Services, chatId: string, memberId: string, actor: string, quiet: boolean): boolean {
  const join = () => services.chats.setMembers(chatId, { add: [memberId] }, actor, { quiet });
  return guarded(services.log, 'not added to the chat of a call', join, { chatId, memberId }) !== undefined;
}
