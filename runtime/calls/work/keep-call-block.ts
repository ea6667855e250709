import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { keepRepairNote } from '../../turns/repair-notes.ts';
import { ownThread } from '../../visibility/companys-leader.ts';

/** The agent's next turn reads what it has not seen of an ended call. */
export function keepCallBlock(services: Services, agentId: string, block: string | undefined): void {
  if (!block) return;
  const keep = () => keepRepairNote(services, agentId, ownThread(services, agentId), block);
  guarded(services.log, 'call block not kept', keep, { agentId });
}
