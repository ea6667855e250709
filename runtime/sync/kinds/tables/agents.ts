import type { JsonObject } from '../../../../common/json.ts';
import { clearNextModelUnless } from '../../../models/next-model.ts';
import { seeToOwn } from '../../../org/taken-away/what-follows.ts';
import type { Services } from '../../../services.ts';
import { rearmSchedules } from '../../../tasks/schedules/rearm-schedules.ts';
import type { TableRules } from './table-kind.ts';

/** Everywhere the record names the PC on which the agent runs. There itself, it names none. */
export function agentRules(services: Services): TableRules {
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
    settle: (id) => rearmSchedules(services, id),
  };
}
