import type { Agent } from '../../../../common/records/agent.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { agentRecords } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';

/** The store's record, or else the runtime's: the address of a new agent may be ahead of the store. */
export function useAgent(id: string): { agent?: Agent; missing: boolean } {
  const stored = agentRecords.get(id);
  const asks = !stored && storeLoaded.value && rpc.isOpen;
  const { data } = useLoad(async () => (asks ? readAgent(id) : undefined), [id, asks]);
  return { agent: stored ?? data ?? undefined, missing: data === null };
}

async function readAgent(id: string): Promise<Agent | null> {
  try {
    return canCall('agents.get') ? await rpc.call('agents.get', { id }) : null;
  } catch (error) {
    if (failedWith(error, 'not_found', 'bad_request')) return null;
    throw error;
  }
}
