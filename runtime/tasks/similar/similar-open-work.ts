import { dropUndefined, orUndefined } from '../../../common/columns.ts';
import type { Task } from '../../../common/records/task.ts';
import { idMoves } from '../../numbers/restamp/id-moves.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { ChangedWork } from '../store/changed-work.ts';
import { type WorkOutline, workOutlines, workOutlinesOf, workTexts } from '../store/work-queries.ts';
import { type IndexedItem, SimilarWorkIndex } from './similar-work-index.ts';

export type OpenWork = Pick<Task, 'id' | 'kind' | 'title' | 'assigneeKind' | 'assigneeId'>;

interface Root {
  task: WorkOutline;
  steps: WorkOutline[];
}

/** The open work as it stood at the last search. */
interface WorkCopy {
  /** The latest move of ids that it has seen: each may stand for another task by then. */
  idMove: string | undefined;
  changed: ChangedWork;
  roots: Map<string, Root>;
  index: SimilarWorkIndex;
}

const copies = new WeakMap<Database, WorkCopy>();

/** The open quests and loose to-dos that are about the same as the text, best first. */
export function similarOpenWork(
  services: Services,
  query: string,
  most = 3,
  excludes?: (work: OpenWork) => boolean,
): (OpenWork & { score: number })[] {
  if (!query.trim()) return [];
  const { roots, index } = currentCopy(services.db);
  const accepts = (id: string) => {
    const root = roots.get(id);
    return root !== undefined && !excludes?.(openWork(root));
  };
  return index.search(query, most, accepts).flatMap(({ id, score }) => {
    const root = roots.get(id);
    return root ? { ...openWork(root), score } : [];
  });
}

/** Every turn that a person begins searches, so only what was written since is read again. */
function currentCopy(db: Database): WorkCopy {
  const idMove = idMoves(db).at(-1)?.id;
  const last = copies.get(db);
  const { changed: writes } = last ?? { changed: new ChangedWork(db) };
  const written = writes.take();
  const anew = () => ({ idMove, changed: writes, roots: new Map<string, Root>(), index: new SimilarWorkIndex() });
  const copy = last && last.idMove === idMove ? last : anew();
  copies.set(db, copy);
  const changed = copy === last ? written : undefined;
  const ids = changed ?? [...copy.roots.keys()];
  const fresh = rootsOf(changed ? workOutlinesOf(db, changed) : workOutlines(db));
  for (const id of ids) copy.roots.delete(id);
  for (const [id, root] of fresh) copy.roots.set(id, root);
  copy.index.replace(
    ids,
    Array.from(fresh.values(), (root) => indexedItem(root, db)),
  );
  return copy;
}

function rootsOf(outlines: WorkOutline[]): Map<string, Root> {
  const roots = new Map<string, Root>();
  for (const task of outlines) if (!task.parentId) roots.set(task.id, { task, steps: [] });
  for (const step of outlines) if (step.parentId) roots.get(step.parentId)?.steps.push(step);
  return roots;
}

function openWork({ task: { id, kind, title, assigneeKind, assigneeId }, steps }: Root): OpenWork {
  const shownKind = kind === 'quest' || steps.length > 0 ? 'quest' : 'todo';
  return dropUndefined({ id, kind: shownKind, title, assigneeKind, assigneeId: orUndefined(assigneeId) });
}

function indexedItem({ task, steps }: Root, db: Database): IndexedItem {
  return {
    id: task.id,
    version: [task.rev, ...steps.map(({ id, rev }) => `${id}:${rev}`)].join('|'),
    text() {
      const { notes, doneWhen, ledger } = workTexts(db, task.id);
      const plan = (ledger?.plan ?? []).map((line) => line.replace(/^✓ /, ''));
      return {
        title: task.title,
        description: [...steps.map(({ title }) => title), ...plan].join('\n'),
        body: [notes, doneWhen, ...(ledger?.facts ?? [])].filter(Boolean).join('\n'),
      };
    },
  };
}
