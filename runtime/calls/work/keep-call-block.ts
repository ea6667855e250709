import { mainThread } from '../../../common/threads.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { keepNote } from '../../turns/repair-notes.ts';

/** The agent's next turn reads what it has not seen of an ended call. */
export function keepCallBlock(services: Services, agentId: string, block: string | undefined): void {
  if (!block) return;
  guarded(services.log, 'call block not kept', () => keepNote(services, agentId, mainThread, block), { agentId });
}
