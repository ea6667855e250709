import { linkRole } from '../../../common/devices/link-role.ts';
import { asObject, asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Services } from '../../services.ts';
import { type LeftLines, leftLines, linesForMember } from './left-lines.ts';
import { takeRepairNotes } from './move-lines.ts';

const hearMs = 50 * secondMs;
const flushMs = 2 * secondMs;

/** Another PC is about to run the agent: answers once this one has ended its work for it, with what it was to be told. */
export async function answerHandover(
  services: Services,
  params: unknown,
  caller: string,
  leaving: (agentId: string) => Promise<void> | undefined,
): Promise<{ ok: boolean; notes?: string[]; read?: string[] } & Partial<LeftLines>> {
  const { agents, pcs, sync } = services;
  const agentId = asText(asObject(params).agentId);
  const agent = agents.get(agentId);
  const pc = pcs.store.get(caller);
  const isMembers = !pc || linkRole(pc) === 'employee';
  if (!agent || (isMembers && agent.deviceId !== caller)) return { ok: false };

  const isHere = () => !pcs.agentElsewhere(agentId);
  if (isHere() && !leaving(agentId)) await hearOfMove(services, agentId);
  await leaving(agentId);
  // A reminder that has just fired here must not fire there.
  await waitAtMost(
    flushMs,
    sync.links.flush().catch(() => {}),
  );
  if (isHere()) return { ok: true };
  if (isMembers) return { ok: true, ...(pc?.personId && linesForMember(services, agentId, pc.personId)) };
  const notes = takeRepairNotes(services, agentId);
  const lines = leftLines(services, agentId);
  return { ok: true, ...(notes.length > 0 && { notes }), ...(lines.left.length > 0 && lines) };
}

/** The caller may know of the move before this PC does. */
async function hearOfMove({ bus, pcs }: Services, agentId: string): Promise<void> {
  let stop = () => {};
  const heard = new Promise<void>((resolve) => {
    stop = bus.on('agent.upserted', ({ id }) => {
      // Whoever follows the agents begins its leaving on the same event.
      if (id === agentId && pcs.agentElsewhere(agentId)) queueMicrotask(resolve);
    });
  });
  await waitAtMost(hearMs, heard);
  stop();
}
