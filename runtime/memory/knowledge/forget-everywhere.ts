import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { ifBuilt, refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import { emptyWriteAheadLog } from '../../storage/empty-write-ahead-log.ts';
import { guarded } from '../../storage/log/log.ts';
import { removeLastTurnFiles } from '../../turns/end/last-turn-files.ts';
import { isNotePath, notePath } from '../folder/memory-paths.ts';
import type { ForgetPrint } from './forget-print.ts';
import { forgetPrint, matchesPrint } from './forget-print.ts';

const fewestTellingWords = 3;

/** Forgets an item together with the copies of its words that the agents and their companion hold. */
export function forgetEverywhere(services: Services, id: string, by: string): string[] {
  const { knowledge, ledger, devices, subconscious, log } = services;
  const versions = knowledge.history(id);
  // A copy holds one version. Measured only against the words of all, that of a rewritten note would stay.
  const single = versions
    .map((version) => printOf([version]))
    .filter(({ words }) => words.length >= fewestTellingWords);
  const prints = [printOf(versions), ...single];
  const { ids } = knowledge.forget(id, by);
  // Of a long pinned note the prompt holds only the beginning, and where to read on; the companion's pointers
  // hold none of its words.
  const pointers = ids.filter(isNotePath).flatMap((noteId) => [`memory.read ${notePath(noteId)}`, `note:${noteId}`]);
  const isCopy = (text: string) => matchesPrint(text, prints) || pointers.some((pointer) => text.includes(pointer));
  guarded(log, 'forget: the context ledger was not cleared', () => ledger.forget(isCopy));
  guarded(log, "forget: the last turns' files were not removed", () => removeLastTurnFiles(services, isCopy));
  guarded(log, 'forget: not sent to my other PCs', () => ifBuilt(devices) && refuseNotBuilt('sendForget'));
  subconscious.forget(isCopy);
  emptyWriteAheadLog(services);
  return ids;
}

function printOf(items: KnowledgeItem[]): ForgetPrint {
  return forgetPrint(items.flatMap(({ title, body }) => [title, body]));
}
