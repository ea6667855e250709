import { ifBuilt, refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../server/services.ts';

/** What to tell an agent whose live turn works on a task that has been taken from it. */
export function takenTaskNoteFor({ dispatcher }: Services, agentId: string): string | undefined {
  const turns = ifBuilt(dispatcher)?.activity() ?? [];
  return turns.some((turn) => turn.agentId === agentId && turn.taskId) ? refuseNotBuilt('takenTaskNoteFor') : undefined;
}
