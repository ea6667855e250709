import type { Agent } from '../../common/records/agent.ts';
import type { Services } from '../services.ts';

/** An agent moves to another PC only while that PC can take its record, which the company's PCs never take from a member's. */
export function unreachableRefusal({ pcs }: Services, agent: Agent, pcId: string): string | undefined {
  if (pcs.isMembers() && !pcs.isThisPc(pcId) && !pcs.isOwnPc(pcId))
    return `${pcs.nameOf(pcId) ?? 'That PC'} is not the person's own, so ${agent.name} cannot go there – nothing changed.`;
  const pc = pcs.linked().find(({ id }) => id === pcId);
  if (!pc || pc.id === agent.deviceId || pc.status === 'online') return undefined;
  return `${pcs.nameOf(pcId)} cannot be reached right now, so the record cannot go there – nothing changed.`;
}
