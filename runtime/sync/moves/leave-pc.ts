import type { Agent } from '../../../common/records/agent.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { flushAgentFiles } from '../files/pieces/file-piece-servers.ts';
import { leftNote } from './move-lines.ts';

/** Longer than a turn gets to come to the end of its step. */
const stopMs = 40 * secondMs;
const flushMs = 20 * secondMs;

/** Ends the agent's work here, and sends out all that its next turn needs. */
export async function leavePc(services: Services, agent: Agent, to: string): Promise<void> {
  const { turns, sync, log, splits, pcs } = services;
  const { id: agentId } = agent;
  // A turn that moves its own agent, or is in the middle of a step, ends after that step.
  const leaving = turns.leave(agentId, leftNote, turns.mainTurn(agentId)?.runId);
  const isStopped = await waitAtMost(
    stopMs,
    guardedAsync(log, 'turns of a moving agent not ended', () => leaving, { agentId }),
  );
  // What its parts did is none of a member's business, and the firm takes no notes from a member's PC.
  if (pcs.isOwn(to)) guarded(log, 'split results not sent along', () => splits.leave(agentId));
  guarded(log, 'home not kept', () => keepHome(services, agentId), { agentId });
  const flush = () => sync.links.flush();
  await waitAtMost(flushMs, guardedAsync(log, 'record not flushed', flush, { agentId }));
  await flushAgentFiles(services, agentId);
  log.info('agent moved away', { agentId, to, stopped: isStopped });
}

/** The PC that it worked on stays one of its homes. */
function keepHome({ agents, pcs }: Services, agentId: string): void {
  const [homes, here] = [agents.get(agentId)?.homes, pcs.self()?.id];
  if (homes && here && !homes.includes(here) && pcs.agentElsewhere(agentId))
    agents.update(agentId, { homes: [...homes, here] });
}
