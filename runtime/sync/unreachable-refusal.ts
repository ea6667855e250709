import type { Agent } from '../../common/records/agent.ts';
import type { Device } from '../../common/records/device.ts';

/** An agent moves to another of the owner's PCs only while that PC can take its record. */
export function unreachableRefusal(agent: Agent, pc: Device): string | undefined {
  const ownersOwn = pc.joinedAs !== 'employee' && pc.joinedAs !== 'colleague' && !pc.personId;
  if (!ownersOwn || pc.self || pc.id === agent.deviceId || pc.status === 'online') return undefined;
  return `${pc.name} cannot be reached right now, so the record cannot go there – nothing changed.`;
}
