import type { waitText } from '../../../common/org/line-waits.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { session } from '../foundation/link/session.ts';
import { agentPlace, companyPcs } from './company-pcs.ts';
import { deviceList } from './devices.ts';
import { allAgentsById } from './organisation.ts';

/** For an agent on another of the person's PCs that cannot be reached: its name, and when the agent goes on without it. */
export function pcAway(agentId: string): Parameters<typeof waitText>[1] {
  const agent = allAgentsById.value.get(agentId);
  const pcs = companyPcs(deviceList.items.value);
  const place = agent && agentPlace(agent, pcs);
  if (!place || place.here || place.company || place.online) return undefined;
  const takeover = pcs.find(({ id }) => id === place.id)?.takeovers?.find((one) => one.agentId === agentId);
  const pc = pcs.find(({ id }) => id === takeover?.pcId);
  if (!takeover || !pc) return { name: place.name };
  const isHere = pc.self && session.value?.kind === 'owner';
  const minutes = Math.ceil((takeover.at - Date.now()) / minuteMs);
  return { name: place.name, next: { name: isHere ? undefined : pc.name, minutes } };
}
