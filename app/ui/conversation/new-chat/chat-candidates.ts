import { hasMember } from '../../../../common/chats/members.ts';
import { calledBy } from '../../../../common/chats/mentions.ts';
import { humanId } from '../../../../common/ids.ts';
import { isFoundIn } from '../../../../common/text/fold-text.ts';
import { activeMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { agentLine } from '../../data/company-pcs.ts';
import { activeAgentList, peopleList } from '../../data/organisation.ts';

export interface ChatCandidate {
  id: string;
  name: string;
  line: string;
  isAgent: boolean;
  /** On a member's PC: they work for the company, not for the member alone. */
  ofCompany: boolean;
}

/** The agents and colleagues that a chat can be with, by name. */
export function chatCandidates(search: string): ChatCandidate[] {
  const agents = activeAgentList.value
    .filter((agent) => isFoundIn(search, ...calledBy(agent), agent.role, agent.team))
    .map((agent) => {
      const { id, name, ofCompany = false } = agent;
      return { id, name, line: agentLine(agent), isAgent: true, ofCompany };
    });
  const people = peopleList.value
    .filter(({ id, status, name, title }) => id !== humanId && status === 'active' && isFoundIn(search, name, title))
    .map(({ id, name, title, fromEmployer = false }) => {
      return { id, name, line: title || 'Person', isAgent: false, ofCompany: fromEmployer };
    });
  return [...agents, ...people].sort((a, b) => a.name.localeCompare(b.name));
}

/** Whoever may still join. On a member's PC a chat is either with the company or the member's own, and stays so. */
export function joinCandidates(chat: Chat, search: string): ChatCandidate[] {
  const members = activeMembers(chat);
  const isIn = ({ id }: { id: string }) => hasMember(members, id);
  const isCompanys = chat.ofCompany || chatCandidates('').some((one) => one.ofCompany && isIn(one));
  return chatCandidates(search).filter((one) => !isIn(one) && one.ofCompany === isCompanys);
}
