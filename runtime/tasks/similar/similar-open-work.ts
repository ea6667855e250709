import { dropUndefined, orUndefined } from '../../../common/columns.ts';
import type { Task } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { TasksRepo } from '../store/tasks-repo.ts';
import { type WorkOutline, workOutlines } from '../store/work-outlines.ts';
import { type IndexedItem, SimilarWorkIndex } from './similar-work-index.ts';

export type OpenWork = Pick<Task, 'id' | 'kind' | 'title' | 'assigneeKind' | 'assigneeId'>;

interface Root {
  task: WorkOutline;
  steps: WorkOutline[];
}

const indexes = new WeakMap<Services, SimilarWorkIndex>();

/** The open quests and loose to-dos that are about the same as the text, best first. */
export function similarOpenWork(
  services: Services,
  query: string,
  most = 3,
  excludes?: (work: OpenWork) => boolean,
): (OpenWork & { score: number })[] {
  if (!query.trim()) return [];
  const roots = rootsOf(workOutlines(services.db));
  const repo = new TasksRepo(services.db);
  const index = indexes.get(services) ?? new SimilarWorkIndex();
  indexes.set(services, index);
  index.sync(Array.from(roots.values(), (root) => indexedItem(root, repo)));

  const accepts = (id: string) => {
    const root = roots.get(id);
    return root !== undefined && !excludes?.(openWork(root));
  };
  return index.search(query, most, accepts).flatMap(({ id, score }) => {
    const root = roots.get(id);
    return root ? { ...openWork(root), score } : [];
  });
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

function indexedItem({ task, steps }: Root, repo: TasksRepo): IndexedItem {
  return {
    id: task.id,
    version: [task.rev, ...steps.map(({ id, rev }) => `${id}:${rev}`)].join('|'),
    text() {
      const { notes, doneWhen, ledger } = repo.get(task.id) ?? {};
      const plan = (ledger?.plan ?? []).map((line) => line.replace(/^✓ /, ''));
      return {
        title: task.title,
        description: [...steps.map(({ title }) => title), ...plan].join('\n'),
        body: [notes, doneWhen, ...(ledger?.facts ?? [])].filter(Boolean).join('\n'),
      };
    },
  };
}
