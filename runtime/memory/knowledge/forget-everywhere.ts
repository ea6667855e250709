import { OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { inTurns, type Turns } from '../../../machine/in-turns.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { emptyWriteAheadLog } from '../../storage/log-thread/empty-write-ahead-log.ts';
import { noteId, notePath } from '../../storage/memory-paths.ts';
import { forgettingNotes } from '../../storage/word-copies.ts';
import { removeLastTurnFiles } from '../../turns/end/last-turn-files.ts';
import { forgetLinesUntilNow } from '../companion/forgotten-lines.ts';
import { forgetThoughts, isThoughtsPath } from '../thoughts.ts';
import { copiesOf, copyTest, isExcerpt, type KnownCopies, mayBeCopyTest } from './copies.ts';

const notCleared =
  'The note is deleted, but agents may still know its words. Restart Tamsel: it then clears them from their contexts.';

interface Forgotten {
  /** None where the note went by sync: it was forgotten on another PC of the person. */
  versions: KnowledgeItem[];
  copies: KnownCopies;
}

/**
 * Forgets an item together with the copies of its words that the agents and their companion hold. Once it returns, no model
 * is sent them any more.
 */
export async function forgetEverywhere(services: Services, id: string, by: string): Promise<string[]> {
  const { knowledge, kv } = services;
  const versions = knowledge.history(id);
  const forgotten = { versions, copies: await knownCopies(services, versions) };
  const key = note(services, forgotten);
  let ids: string[];
  try {
    ids = knowledge.forget(id, by).ids;
  } catch (error) {
    kv.delete(forgettingNotes, key);
    throw error;
  }
  await forgetCopies(services, key, forgotten);
  return ids;
}

/** On another PC of the person: the note itself is gone there by sync. Gives the number of items forgotten. */
export function forgetCopiesHere(services: Services, copies: KnownCopies): Promise<number> {
  const forgotten = { versions: [], copies };
  return forgetCopies(services, note(services, forgotten), forgotten);
}

/** At a start: a kill may have cut it off. */
export function finishForgettingNotes(services: Services): void {
  for (const { key, value } of services.kv.list<Forgotten>(forgettingNotes))
    if (value) void guardedAsync(services.log, 'note not forgotten', () => forgetCopies(services, key, value));
}

/** What is being forgotten stays known until it is, so that a kill leaves nothing half forgotten. */
function note({ kv, clock }: Services, forgotten: Forgotten): string {
  const key = newId('fg', clock.now());
  kv.set(forgettingNotes, key, forgotten, clock.now());
  return key;
}

async function forgetCopies(services: Services, key: string, { versions, copies }: Forgotten): Promise<number> {
  const { ledger, pcs, sync, log, kv, db } = services;
  const isCopy = copyTest(copies);
  const items = ledger.forget(
    { isCopy, mayBeCopy: mayBeCopyTest(copies) },
    (function* () {
      yield* forgetInCompanions(services, versions, copies);
      yield* removeLastTurnFiles(services, isCopy);
    })(),
  );
  if (versions.length > 0)
    guarded(log, 'forget: not sent to my other PCs', () => pcs.own().length > 0 && sync.ledger.forgets.send(copies));
  const count = await items;
  if (!db.isOpen) return 0;
  if (count === undefined) throw new OstrelError('internal', notCleared);
  kv.delete(forgettingNotes, key);
  emptyWriteAheadLog(services);
  return count;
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
  if (removed) {
    await inTurns(forgetInCompanions(services, versions, copies));
    emptyWriteAheadLog(services);
  }
  return removed;
}

async function knownCopies({ knowledge }: Services, versions: readonly KnowledgeItem[]): Promise<KnownCopies> {
  const gone = new Set(versions.flatMap(({ id, supersedes = id }) => [id, supersedes]));
  const others = (await knowledge.newest()).filter(({ id }) => !gone.has(id) && !isThoughtsPath(notePath(id)));
  return inTurns(copiesOf(versions, others));
}

function* forgetInCompanions(services: Services, versions: KnowledgeItem[], copies: KnownCopies): Turns<void> {
  const isCopy = copyTest(copies);
  if (versions.length > 0)
    yield* forgetThoughts(services, (thought) => isCopy(thought) || isExcerpt(thought, versions, copies));
  // Last: a companion may have looked at its thoughts meanwhile.
  forgetLinesUntilNow(services, versions[0] ?? { scope: 'global' });
  services.subconscious.forget(isCopy);
}
