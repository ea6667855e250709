// Who can be called.
import { humanId } from '../../../../common/ids.ts';
import { isFoundIn } from '../../../../common/text/fold-text.ts';
import { liveRunText } from '../../conversation/live-run-text.ts';
import { activeMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { ownAgentList } from '../../data/company-pcs.ts';
import { allAgentsById, mainRunOf, peopleById, peopleList } from '../../data/organisation.ts';

export interface CallMemberRow {
  id: string;
  kind: 'agent' | 'person';
  name: string;
  /** An agent's role, or a person's title. */
  role?: string;
  busy?: string;
  devices?: string;
}

/** The others in a chat. */
export function callMemberRows(chat?: Chat): CallMemberRow[] {
  const others = chat ? activeMembers(chat).filter(({ memberId }) => memberId !== humanId) : [];
  return others.flatMap(({ memberId }) => agentRow(memberId) ?? personRow(memberId) ?? []);
}

/** Whom the person can bring together in a call. On a member's PC, only who is theirs hears of one that begins there. */
export function companyMemberRows(): CallMemberRow[] {
  const people = peopleList.value.filter(
    ({ id, status, fromEmployer }) => id !== humanId && status === 'active' && !fromEmployer,
  );
  return [
    ...ownAgentList.value.flatMap(({ id }) => agentRow(id) ?? []),
    ...people.flatMap(({ id }) => personRow(id) ?? []),
  ];
}

export function findMembers(rows: readonly CallMemberRow[], search: string): CallMemberRow[] {
  return rows.filter(({ name, role }) => isFoundIn(search, name, role));
}

function agentRow(id: string): CallMemberRow | undefined {
  const agent = allAgentsById.value.get(id);
  return agent && { id, kind: 'agent', name: agent.name, role: agent.role, busy: agentBusyLine(id) };
}

function personRow(id: string): CallMemberRow | undefined {
  const person = peopleById.value.get(id);
  return person && { id, kind: 'person', name: person.name, role: person.title, devices: 'their devices ring' };
}

function agentBusyLine(id: string): string | undefined {
  const run = mainRunOf(id);
  return run && `busy · ${run.note || run.waitsOn ? liveRunText(run) : 'working'}`;
}
