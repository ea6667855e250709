import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { localSource } from '../../../../common/records/calendar-entry.ts';
import { deleteKnowledgeRows } from '../../../memory/knowledge/knowledge-rows.ts';
import { clearNextModelUnless } from '../../../models/next-model.ts';
import { seeToOwn } from '../../../org/taken-away/what-follows.ts';
import type { Services } from '../../../services.ts';
import { rearmSchedules } from '../../../tasks/schedules/rearm-schedules.ts';
import { ScheduleStore } from '../../../tasks/schedules/schedule-store.ts';
import type { RecordTable } from '../../shared-tables.ts';
import type { RecordKind } from '../sync-kind.ts';
import { accountRules } from './accounts.ts';
import { chatNotesRules } from './chat-notes.ts';
import { conversationRules } from './conversations.ts';
import { messageRules } from './messages.ts';
import { readsKind } from './reads.ts';
import { type TableRules, tableKind } from './table-kind.ts';
import { taskRules } from './tasks.ts';

const rules: Record<RecordTable, (services: Services) => TableRules> = {
  files: () => ({ drop: 'never' }),
  spaces: () => ({ drop: 'never' }),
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

/** Everywhere the record names the PC on which the agent runs. There itself, it names none. */
function agentRules(services: Services): TableRules {
  const ownId = () => services.pcs.self()?.id ?? null;
  // What an agent is doing now stays where it does it.
  const standing = ({ status }: JsonObject) => (status === 'paused' ? 'paused' : 'idle');
  return {
    view: (row) => ({ ...row, device_id: row.device_id ?? ownId(), status: standing(row) }),
    write: ({ id, state, store }) => {
      const device = state.device_id === ownId() ? null : state.device_id;
      const before = services.agents.get(id);
      store({ ...state, device_id: device, status: standing(state) });
      const agent = services.agents.get(id);
      const pin = agent?.modelPolicy.pin;
      if (pin !== before?.modelPolicy.pin) clearNextModelUnless(services.kv, id, pin);
      if (agent?.archivedAt !== undefined) seeToOwn(services, 'agent', { agentId: id });
      else if (agent?.status === 'paused') seeToOwn(services, 'agentsWork', { agentId: id });
    },
    drop: 'never',
    settle: (id) => rearmSchedules(services, id),
  };
}

/** The person's own appointments. What mirrors a connected calendar stays on the PC that reads it. */
function appointmentRules(services: Services): TableRules {
  return {
    view: (row) => (row.source_id === localSource && row.owner_id === humanId ? row : undefined),
    drop: (id) => services.calendar.drop(id),
  };
}

function knowledgeRules({ db, bus }: Services): TableRules {
  return {
    drop: (id) => {
      deleteKnowledgeRows(db, [id]);
      db.afterCommit(() => bus.emit('knowledge.removed', { ids: [id] }));
    },
  };
}

/** Each PC plans the schedules that fire on it. */
function scheduleRules(services: Services): TableRules {
  const { db } = services;
  const schedules = new ScheduleStore(db);
  const specOf = (id: string) => db.get<{ spec: string }>('SELECT spec FROM schedules WHERE id = ?', [id])?.spec;
  return {
    write: ({ id, state, store }) => {
      const before = specOf(id);
      store(state);
      if (state.active !== 1 || specOf(id) !== before) schedules.setNextAt(id, undefined);
      rearmSchedules(services, String(state.owner_id));
    },
    drop: (id) => {
      schedules.delete(id);
      db.afterCommit(() => {
        services.bus.emit('schedule.removed', { id });
        services.scheduler.arm();
      });
    },
    settle: (id) => {
      const schedule = schedules.get(id);
      if (schedule) rearmSchedules(services, schedule.ownerId);
    },
  };
}

/** The records of the shared tables, in the order in which one may name another. */
export function tableKinds(services: Services): RecordKind[] {
  const tables = Object.entries(rules) as [RecordTable, (services: Services) => TableRules][];
  return [...tables.map(([table, rulesOf]) => tableKind(services, table, rulesOf(services))), readsKind(services)];
}
