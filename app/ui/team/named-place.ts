import type { Agent } from '../../../common/records/agent.ts';
import type { PcView } from '../../../common/records/device.ts';
import { type AgentPlace, agentPlace, companyPcs, hasAgentsElsewhere } from '../data/company-pcs.ts';
import { deviceList } from '../data/devices.ts';
import { deviceNames } from '../data/namesakes.ts';
import { isOnPc } from '../foundation/platform.ts';

/** The PC that an agent runs on, by a name that tells it from the others; nothing while there is only one. */
export function namedPlace(agent: Pick<Agent, 'deviceId'>, pcs: readonly PcView[]): AgentPlace | undefined {
  const place = agentPlace(agent, pcs);
  const pc = pcs.find(({ id, self }) => (place?.here ? self : id === place?.id));
  return place && { ...place, name: (pc && deviceNames(pcs).get(pc.id)) || place.name };
}

/** For a list of agents. Whoever sits at this PC needs no word of those here; on a phone, or in a browser elsewhere, they do. */
export function listedPlace(agent: Pick<Agent, 'deviceId'>): AgentPlace | undefined {
  const place = hasAgentsElsewhere.value ? namedPlace(agent, companyPcs(deviceList.items.value)) : undefined;
  return place?.here && isOnPc ? undefined : place;
}
