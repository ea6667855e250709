import { humanId } from '../../../../common/ids.ts';
import type { Services } from '../../../services.ts';
import type { RecordTable } from '../../shared-tables.ts';
import type { RecordKind } from '../sync-kind.ts';
import { accountRules } from './accounts.ts';
import { agentRules } from './agents.ts';
import { appointmentRules } from './appointments.ts';
import { chatNotesRules } from './chat-notes.ts';
import { conversationRules } from './conversations.ts';
import { knowledgeRules } from './knowledge.ts';
import { messageRules } from './messages.ts';
import { readsKind } from './reads.ts';
import { scheduleRules } from './schedules.ts';
import { type TableRules, tableKind } from './table-kind.ts';
import { taskRules } from './tasks.ts';

const rules: Record<RecordTable, (services: Services) => TableRules> = {
  files: () => ({}),
  spaces: () => ({}),
  people: (services) => ({ drop: (id) => id !== humanId && services.people.forget(id) }),
  conversations: conversationRules,
  agents: agentRules,
  tasks: taskRules,
  schedules: scheduleRules,
  accounts: accountRules,
  messages: messageRules,
  chat_notes: chatNotesRules,
  knowledge: knowledgeRules,
  calendar_events: appointmentRules,
};

/** The records of the shared tables, in the order in which one may name another. */
export function tableKinds(services: Services): RecordKind[] {
  const tables = Object.entries(rules) as [RecordTable, (services: Services) => TableRules][];
  return [...tables.map(([table, rulesOf]) => tableKind(services, table, rulesOf(services))), readsKind(services)];
}
