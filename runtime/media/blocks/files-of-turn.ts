import type { Services } from '../../services.ts';
import { folderOfRun } from '../../splits/folder-of-run.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { type Attached, attachmentsFromRefs } from './agent-attachments.ts';

/** The files that an agent hands over in a turn. Of the stored ones, those that whoever the turn follows may see too. */
export function filesOfTurn(
  services: Services,
  { agentId, runId }: { agentId: string; runId: string },
  refs: string[],
): Promise<Attached> {
  const view = colleagueView(services, runId);
  const folder = folderOfRun(services, runId);
  return attachmentsFromRefs(services, agentId, refs, { folder, maySee: (id) => !view || view.seesFile(id) });
}
