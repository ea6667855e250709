import type { Agent } from '../../../common/records/agent.ts';
import type { Device } from '../../../common/records/device.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { rulesOfReason, type Wake } from '../../tasks/wakes/wake.ts';
import { homePcs } from './home-pcs.ts';
import { wakeForMember } from './wakes-of-members.ts';

/**
 * On a member's PC, an agent hears only the chats that it shares with that member. For words in another one it comes back,
 * and says so there. False when nothing calls it back.
 */
export function comeBackForWords(services: Services, agentId: string, pc: Device): boolean {
  const { chats, db, log, agents, pcs, wakes, workStop } = services;
  const personId = pcs.memberAt(pc);
  const agent = agents.get(agentId);
  if (!personId || !agent || agent.ofCompany || agent.archivedAt !== undefined || workStop.holds('moves')) return false;
  const missed = wakes
    .waiting([agentId])
    .find(
      (wake) =>
        rulesOfReason(wake.reason).person !== 'neither' &&
        !wakeForMember(services, personId, wake) &&
        isNew(services, wake),
    );
  if (!missed) return false;
  const home = homeBeside(services, agent, pc.id);
  if (!home) return false;
  log.info('agent comes back for what it cannot hear', { agentId, from: pc.id });
  db.tx(() => {
    agents.update(agentId, { deviceId: home.self ? null : home.id });
    if (!missed.conversationId) return;
    const member = services.people.nameOf(personId) ?? pcs.nameOf(pc.id);
    const text = `${agent.name} comes back from ${pcs.nameOf(pc.id)} for this: only chats with ${member} are heard there.`;
    chats.status(missed.conversationId, { type: 'note', text });
  });
  return true;
}

/** Where the agent can go on at once, but for the PC where it works. */
export function homeBeside(
  services: Pick<Services, 'pcs' | 'devices'>,
  agent: Agent,
  pcId: string,
): Device | undefined {
  const homes = homePcs(services, agent).filter(({ id }) => id !== pcId);
  return homes.find(({ self }) => self) ?? homes.find(({ id }) => services.devices.isOnline(id));
}

/** Nobody waits any more for what was left lying there for long. */
function isNew({ chats, clock }: Services, { conversationId, createdAt }: Wake): boolean {
  const last = conversationId ? chats.messages(conversationId, { limit: 1 }).at(-1) : undefined;
  return Math.max(createdAt, last?.createdAt ?? 0) > clock.now() - dayMs;
}
