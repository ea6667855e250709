import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { guarded } from '../../../machine/log/log.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import { emptyWriteAheadLog } from '../../storage/empty-write-ahead-log.ts';
import { removeLastTurnFiles } from '../../turns/end/last-turn-files.ts';
import { noteId } from '../folder/memory-paths.ts';
import { forgetThoughts } from '../thoughts.ts';
import { copyTest, isExcerpt } from './copies.ts';

/** Forgets an item together with the copies of its words that the agents and their companion hold. */
export function forgetEverywhere(services: Services, id: string, by: string): string[] {
  const { knowledge, ledger, pcs, log } = services;
  const versions = knowledge.history(id);
  const isCopy = copyTest(versions);
  const { ids } = knowledge.forget(id, by);
  guarded(log, 'forget: the context ledger was not cleared', () => ledger.forget(isCopy));
  guarded(log, "forget: the last turns' files were not removed", () => removeLastTurnFiles(services, isCopy));
  guarded(log, 'forget: not sent to my other PCs', () => pcs.own().length > 0 && refuseNotBuilt('sendForget'));
  forgetInCompanions(services, versions);
  return ids;
}

/**
 * An agent's forgetting leaves the agents' contexts alone, its own running turn among them. The companions forget
 * too, or they would bring the note up again. Says whether there was such a note.
 */
export function forgetForAgent(services: Services, path: string): boolean {
  const { knowledge } = services;
  const versions = knowledge.history(noteId(knowledge.memory.fileRel(path)));
  const { removed } = knowledge.memoryForget(path);
  if (removed) forgetInCompanions(services, versions);
  return removed;
}

function forgetInCompanions(services: Services, versions: KnowledgeItem[]): void {
  const isCopy = copyTest(versions);
  services.subconscious.forget(isCopy);
  guarded(services.log, "forget: the companions' thoughts were not cleared", () =>
    forgetThoughts(services, (thought) => isCopy(thought) || isExcerpt(thought, versions)),
  );
  emptyWriteAheadLog(services);
}
