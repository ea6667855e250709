import { successorOf } from '../../../common/org/stand-ins.ts';
import { ownAgents } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';
import { rearmSchedules } from './rearm-schedules.ts';

/** An archived agent's reminders and routines go the way of its tasks. Without a successor they wait for its return. */
export function handOnReminders(services: Services, { agentId }: { agentId: string }): void {
  const { agents, scheduler } = services;
  const successor = successorOf(ownAgents(services), agents.require(agentId));
  if (!successor) return;
  for (const { id, kind, active, pausedBy, payload } of scheduler.list({ ownerId: agentId })) {
    if (kind !== 'reminder' || !(active || pausedBy)) continue;
    const left = [...(payload.left ?? []).filter((by) => by !== agentId), agentId];
    scheduler.handOn(id, successor.id, left);
  }
  rearmSchedules(services, successor.id);
}

/** To a restored agent, from whoever has them now. */
export function giveBackReminders(services: Services, agentId: string): void {
  const { scheduler } = services;
  for (const { id, payload } of scheduler.list()) {
    const place = payload.left?.indexOf(agentId) ?? -1;
    if (place >= 0) scheduler.handOn(id, agentId, payload.left?.slice(0, place));
  }
  rearmSchedules(services, agentId);
}
