import type { JsonObject } from '../../../../common/json.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { rearmSchedules } from '../../../tasks/schedules/rearm-schedules.ts';
import type { TableRules } from './table-kind.ts';

/** Everywhere the record names the PC on which the agent runs. There itself, it names none. */
export function agentRules(services: Services): TableRules {
  const ownId = () => services.pcs.self()?.id ?? null;
  // What an agent is doing now stays where it does it.
  const standing = ({ status }: JsonObject) => (status === 'paused' ? 'paused' : 'idle');
  /** Whoever archived the agent on another PC could not stop what it does here. */
  const endTurns = (agentId: string) => {
    const end = () => services.turns.interrupt(agentId);
    const failure = 'turns of an archived agent not stopped';
    services.db.afterCommit(() => void guardedAsync(services.log, failure, end, { agentId }));
  };
  return {
    view: (row) => ({ ...row, device_id: row.device_id ?? ownId(), status: standing(row) }),
    write: ({ id, state, store }) => {
      const device = state.device_id === ownId() ? null : state.device_id;
      const before = services.org.get(id);
      store({ ...state, device_id: device, status: standing(state) });
      if (before && before.archivedAt === undefined && state.archived_at !== null) endTurns(id);
    },
    settle: (id) => rearmSchedules(services, id),
  };
}
