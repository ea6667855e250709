import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { inTurns } from '../../../machine/in-turns.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { emptyWriteAheadLog } from '../../storage/log-thread/empty-write-ahead-log.ts';
import { noteId, notePath } from '../../storage/memory-paths.ts';
import { removeLastTurnFiles } from '../../turns/end/last-turn-files.ts';
import { forgetLinesUntilNow } from '../companion/forgotten-lines.ts';
import { forgetThoughts, isThoughtsPath } from '../thoughts.ts';
import { copiesOf, copyTest, isExcerpt, type KnownCopies } from './copies.ts';

/** Forgets an item together with the copies of its words that the agents and their companion hold. */
export async function forgetEverywhere(services: Services, id: string, by: string): Promise<string[]> {
  const { knowledge, pcs, sync, log } = services;
  const versions = knowledge.history(id);
  const copies = await knownCopies(services, versions);
  const { ids } = knowledge.forget(id, by);
  forgetContexts(services, copies);
  guarded(log, 'forget: not sent to my other PCs', () => pcs.own().length > 0 && sync.ledger.forgets.send(copies));
  forgetInCompanions(services, versions, copies);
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
export async function forgetForAgent(services: Services, path: string): Promise<boolean> {
  const { knowledge } = services;
  const versions = knowledge.history(noteId(knowledge.memory.fileRel(path)));
  const copies = await knownCopies(services, versions);
  const { removed } = knowledge.memoryForget(path);
  if (removed) forgetInCompanions(services, versions, copies);
  return removed;
}

async function knownCopies({ knowledge }: Services, versions: readonly KnowledgeItem[]): Promise<KnownCopies> {
  const gone = new Set(versions.flatMap(({ id, supersedes = id }) => [id, supersedes]));
  const others = (await knowledge.newest()).filter(({ id }) => !gone.has(id) && !isThoughtsPath(notePath(id)));
  return inTurns(copiesOf(versions, others));
}

function forgetInCompanions(services: Services, versions: KnowledgeItem[], copies: KnownCopies): void {
  const isCopy = copyTest(copies);
  forgetLinesUntilNow(services, versions[0] ?? { scope: 'global' });
  services.subconscious.forget(isCopy);
  guarded(services.log, "forget: the companions' thoughts were not cleared", () =>
    forgetThoughts(services, (thought) => isCopy(thought) || isExcerpt(thought, versions, copies)),
  );
  emptyWriteAheadLog(services);
}
