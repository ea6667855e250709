// On a member's PC a chat is either the company's or the member's own, from its beginning on: nobody of the one side joins
// a chat of the other. Else what was said to an agent of one's own would go to the company with the chat.
import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { originOf } from '../../visibility/company-chats.ts';
import { CompanyRecords } from './company-records.ts';
import { isForCompany } from './to-company.ts';

export type ChatSidesNeeds = Pick<
  Services,
  'clock' | 'kv' | 'numbers' | 'agents' | 'chats' | 'tasks' | 'devices' | 'people'
>;

/** For a chat that begins now. The company knows nobody who works for the member alone. */
export function refuseMixedCompanies(
  services: Pick<Services, 'kv' | 'agents' | 'people'>,
  people: readonly string[],
  agentIds: readonly string[],
): void {
  const isCompanys = (id: string) => originOf(services, 'agents', id) !== undefined;
  const own = agentIds.find((id) => !isCompanys(id));
  if (!own) return;
  const colleague = services.people.colleagues().find(({ id }) => people.includes(id));
  const other = colleague ?? services.agents.get(agentIds.find(isCompanys) ?? '');
  if (other) throw ownAgentError(services, own, `Leave it out to write with ${other.name}.`);
}

/** For one that goes on. */
export function refuseFromOtherSide(services: ChatSidesNeeds, chatId: string, agentId: string): void {
  if (!isFromOtherSide(services, chatId, agentId)) return;
  if (!originOf(services, 'agents', agentId)) throw ownAgentError(services, agentId, 'Start a new chat with it.');
  const text = `What was said in your own chat stays on this PC. Start a new chat with ${services.agents.require(agentId).name}.`;
  throw new OstrelError('forbidden', text, { details: { agentId } });
}

export function isFromOtherSide(services: ChatSidesNeeds, chatId: string, agentId: string): boolean {
  const company = new CompanyRecords(services);
  const isCompanys = (id: string) => company.has({ k: 'agents', id });
  const everybody = services.chats.conversationStore.members(chatId, true).map(({ memberId }) => memberId);
  if (!isCompanys(agentId)) return everybody.some(isCompanys) || isForCompany(services, company, chatId);
  // The company's agents may also be among themselves.
  return !everybody.every(isCompanys) && !isForCompany(services, company, chatId);
}

/** What is said about a to-do is said in the room of its quest. */
export function refuseQuestOfOtherSide(services: ChatSidesNeeds, taskId: string, questId: string): void {
  const [isCompanys, isQuestCompanys] = [taskId, questId].map((id) =>
    isForCompany(services, new CompanyRecords(services), id),
  );
  if (isCompanys === isQuestCompanys) return;
  const text = isCompanys
    ? 'This to-do is the company’s, and that task yours alone.'
    : 'This to-do is yours alone, and that task the company’s.';
  throw new OstrelError('forbidden', `${text} They stay apart.`, { details: { taskId } });
}

function ownAgentError({ agents }: Pick<Services, 'agents'>, agentId: string, wayOut: string): OstrelError {
  const text = `${agents.require(agentId).name} works for you alone, so the company does not know it. ${wayOut}`;
  return new OstrelError('forbidden', text, { details: { agentId } });
}

/** A secret stays in the member's own vault: the agents of the company would read the line without it. */
export function refuseSecretToCompany(services: ChatSidesNeeds, chatId: string): void {
  if (!isForCompany(services, new CompanyRecords(services), chatId)) return;
  const text =
    'Your secrets stay on this PC, so nobody in this chat would get this one. Remove it to send your message.';
  throw new OstrelError('forbidden', text, { details: { conversationId: chatId } });
}
