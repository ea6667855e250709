import { agentIdsOf } from '../../../../common/chats/members.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { parseStamp } from '../../../../common/stamps.ts';
import { nameKey } from '../../../../common/text/name-text.ts';
import { MediaRepo } from '../../../media/media-repo.ts';
import { rowItem } from '../../../memory/knowledge/knowledge-rows.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import { numberAgent } from '../../../org/people/person-names.ts';
import type { Services } from '../../../services.ts';
import { emitArrived, whileTaking } from '../../../storage/arrived.ts';
import { readChatNotes } from '../../../storage/chats/chat-notes.ts';
import { rearmSchedules } from '../../../tasks/schedules/rearm-schedules.ts';
import { isMembersPc } from '../../members/companys-part.ts';
import type { RecordTable } from '../../shared-tables.ts';
import type { Arrival } from '../sync-kind.ts';
import { type CollectNeeds, collect } from './collect.ts';
import { deliverNewLine } from './deliver-lines.ts';

const retireSoon = collect<string>('own first-run Manager not retired', (services, [deviceId = '']) => {
  const { agents, chats, tasks, pcs, clock, log, numbers } = services;
  const joinedAt = pcs.store.get(deviceId)?.pairedAt ?? clock.now();
  const team = agents.list();
  const chatsOf = ({ id }: Agent) => chats.list({ forMember: id, includeHidden: true, threads: true });
  // One that this PC hired as another device is the company's.
  const manager = team
    .filter(({ id }) => parseStamp(id)?.device === numbers.self()?.device)
    .filter(({ deviceId: runsOn, template, createdAt }) => !runsOn && template === 'manager' && createdAt < joinedAt)
    .find((agent) => !chatsOf(agent).some(({ id }) => chats.messageStore.lastHumanAuthor(id, Number.MAX_SAFE_INTEGER)));
  if (!manager || team.length < 2) return;

  const own = chatsOf(manager).filter(({ members }) => agentIdsOf(members).every((id) => id === manager.id));
  agents.archive(manager.id);
  // A task's room has the task's id: removed for good, it could never be opened again.
  for (const { id, settings } of own) if (!settings.defaultRoom && !tasks.get(id)) chats.remove(id);
  log.info('own first-run Manager retired', { agentId: manager.id, chats: own.length });
});

/**
 * Two PCs may each give an agent a name before they hear of each other. The agent of the PC that was in the company first keeps
 * it. The other one's PC gives that a number, so that it happens once.
 */
const numberNamesakes = collect<string>('two agents go by one name', (services, arrived) => {
  const { user, device } = services.numbers.self() ?? {};
  const team = ownAgents(services).flatMap((agent) => {
    const stamp = parseStamp(agent.id);
    return stamp && stamp.user === user ? [{ ...agent, stamp, key: nameKey(agent.name) }] : [];
  });
  for (const key of new Set(team.filter(({ id }) => arrived.includes(id)).map((agent) => agent.key))) {
    const [, ...late] = team
      .filter((agent) => agent.key === key)
      .sort(({ stamp: a }, { stamp: b }) => a.device - b.device || a.counter - b.counter);
    for (const agent of late.filter(({ stamp }) => stamp.device === device))
      numberAgent(services, agent, 'Two of your PCs had each given an agent this name.');
  }
});

export type AnnounceRecordNeeds = CollectNeeds &
  Pick<Services, 'sync' | 'scheduler' | 'accounts' | 'turns' | 'calendar' | 'people'>;

type Announce = (services: AnnounceRecordNeeds, id: string, arrival?: Arrival, existed?: boolean) => void;

/** Once for all of a chat's lines that came together. */
export const announceChat = collect<string>('synced chats not announced', (services, chatIds) => {
  for (const chat of services.chats.summaries([...new Set(chatIds)]))
    emitArrived(services, 'conversation.upserted', chat);
});

/** How this PC's pages and services hear of a record that another PC changed. */
const announcements: Record<RecordTable, Announce> = {
  files: ({ db }, id) => new MediaRepo(db).takeName(id),
  spaces: (services, id) => {
    const space = services.agents.spaces.get(id);
    if (space) emitArrived(services, 'space.upserted', space);
  },
  people: (services, id) => {
    const person = services.people.get(id);
    if (person) emitArrived(services, 'person.upserted', person);
  },
  conversations: announceChat,
  agents: (services, id, arrival) => {
    const agent = services.agents.get(id);
    if (agent) emitArrived(services, 'agent.upserted', agent);
    rearmSchedules(services, id);
    if (arrival) retireOwnManager(services, arrival);
    // After that: the Manager that goes needs no other name.
    numberNamesakes(services, id);
  },
  tasks: (services, id) => {
    const task = services.tasks.get(id);
    if (task) emitArrived(services, 'task.upserted', task);
  },
  schedules: (services, id) => {
    const schedule = services.scheduler.get(id);
    if (schedule) emitArrived(services, 'schedule.upserted', schedule);
    services.scheduler.arm();
  },
  accounts: (services, id) => {
    const account = services.accounts.get(id);
    if (account) emitArrived(services, 'account.upserted', account);
  },
  messages: (services, id, arrival, existed) => {
    const line = services.chats.message(id);
    if (!line) return;
    emitArrived(services, existed ? 'message.updated' : 'message.created', line);
    announceChat(services, line.conversationId);
    if (arrival && !existed) deliverNewLine(services, line, arrival);
  },
  chat_notes: (services, conversationId) => {
    const { version, updatedAt } = readChatNotes(services, conversationId);
    if (updatedAt !== undefined) emitArrived(services, 'notes.updated', { conversationId, version, updatedAt });
  },
  knowledge: (services, id) => {
    const item = rowItem(services.db, id);
    if (item) emitArrived(services, 'knowledge.upserted', item);
  },
  calendar_events: (services, id) => whileTaking(new Set([id]), () => services.calendar.announce(id)),
};

/**
 * Each new PC hires a Manager. Once it has joined a company whose agents come to it, its own is one too many, unless
 * somebody has written to it. A member keeps theirs: the company's look after nothing that is the member's alone.
 */
function retireOwnManager(services: CollectNeeds, { from, first }: Arrival): void {
  const { numbers } = services;
  if (!first || isMembersPc(services.db) || numbers.user(from.user)?.role !== 'ceo') return;
  const [own, theirs] = [numbers.self()?.device ?? 0, from.device].map((n) => numbers.device(n));
  // Or each of two new PCs would let its own go.
  const isNewcomer = own && theirs && (own.addedAt - theirs.addedAt || own.n - theirs.n) > 0;
  if (isNewcomer) retireSoon(services, from.id);
}

/** Without an arrival, the record only changed along with the one that came. */
export function announceRecord(
  services: AnnounceRecordNeeds,
  table: RecordTable,
  id: string,
  { arrival, existed = true }: { arrival?: Arrival; existed?: boolean } = {},
): void {
  announcements[table](services, id, arrival, existed);
}
