import { systemInfo } from '../../data/load/store-state.ts';
import { activeAgentsById } from '../../data/organisation.ts';

/** The agent's home is another PC than the one whose runtime this page talks to. */
export function runsElsewhere(agentId: string): boolean {
  const home = activeAgentsById.value.get(agentId)?.deviceId;
  const thisPc = systemInfo.value?.deviceId;
  return home !== undefined && thisPc !== undefined && home !== thisPc;
}
