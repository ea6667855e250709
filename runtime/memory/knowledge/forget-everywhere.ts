import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { emptyWriteAheadLog } from '../../storage/log-thread/empty-write-ahead-log.ts';
import { removeLastTurnFiles } from '../../turns/end/last-turn-files.ts';
import { forgetLinesUntilNow } from '../companion/forgotten-lines.ts';
import { noteId } from '../folder/memory-paths.ts';
import { forgetThoughts } from '../thoughts.ts';
import { copiesOf, copyTest, isExcerpt, type KnownCopies } from './copies.ts';

/** Forgets an item together with the copies of its words that the agents and their companion hold. */
export function forgetEverywhere(services: Services, id: string, by: string): string[] {
  const { knowledge, pcs, sync, log } = services;
  const versions = knowledge.history(id);
  const copies = copiesOf(versions);
  const { ids } = knowledge.forget(id, by);
  forgetContexts(services, copies);
  guarded(log, 'forget: not sent to my other PCs', () => pcs.own().length > 0 && sync.ledger.forgets.send(copies));
  forgetInCompanions(services, versions);
  return ids;
}

/** On another PC of the person: the note itself is gone there by sync. Gives the number of items forgotten. */
export function forgetCopiesHere(services: Services, copies: KnownCopies): number {
  const items = forgetContexts(services, copies);
  forgetLinesUntilNow(services, { scope: 'global' });
  services.subconscious.forget(copyTest(copies));
  emptyWriteAheadLog(services);
  return items;
}

function forgetContexts(services: Services, copies: KnownCopies): number {
  const { ledger, log } = services;
  const isCopy = copyTest(copies);
  const forgotten = guarded(log, 'forget: the context ledger was not cleared', () => ledger.forget(isCopy));
  guarded(log, "forget: the last turns' files were not removed", () => removeLastTurnFiles(services, isCopy));
  return forgotten?.items ?? 0;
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
  const isCopy = copyTest(copiesOf(versions));
  forgetLinesUntilNow(services, versions[0] ?? { scope: 'global' });
  services.subconscious.forget(isCopy);
  guarded(services.log, "forget: the companions' thoughts were not cleared", () =>
    forgetThoughts(services, (thought) => isCopy(thought) || isExcerpt(thought, versions)),
  );
  emptyWriteAheadLog(services);
}
