import { rowItem } from '../../../memory/knowledge/knowledge-rows.ts';
import type { Services } from '../../../services.ts';
import { emitArrived } from '../../../storage/arrived.ts';
import { readChatNotes } from '../../../storage/chats/chat-notes.ts';
import { rearmSchedules } from '../../../tasks/schedules/rearm-schedules.ts';
import type { RecordTable } from '../../shared-tables.ts';
import type { Arrival } from '../sync-kind.ts';
import type { CollectNeeds } from './collect.ts';
import { collect } from './collect.ts';
import { deliverNewLine } from './deliver-lines.ts';
import { numberNamesakes } from './number-namesakes.ts';
import { retireOwnManager } from './retire-first-manager.ts';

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
  files: () => {},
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
  calendar_events: (services, id) => services.calendar.announce(id),
};

/** Without an arrival, the record only changed along with the one that came. */
export function announceRecord(
  services: AnnounceRecordNeeds,
  table: RecordTable,
  id: string,
  { arrival, existed = true }: { arrival?: Arrival; existed?: boolean } = {},
): void {
  announcements[table](services, id, arrival, existed);
}
