import type { CallArguments, Method, Result, Sent } from '../../../../common/methods/methods.ts';
import type { TaskView } from '../../../../common/records/task.ts';
import { closedStatuses, openStatuses } from '../../../../common/tasks/task-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { isAllowed } from '../../foundation/link/session.ts';
import { allOf } from './all-of.ts';

const tasksAtOnce = 1000;

type ListMethod = { [Name in Method]: Result<Name> extends unknown[] ? Name : never }[Method];

export type InitialData = Awaited<ReturnType<typeof loadInitialData>>;

/** The page's working set, read side by side. */
export async function loadInitialData(finishedSince: number) {
  const askedAt = performance.now();
  // The page works without these: when they cannot be read, their old values stay.
  const accounts = listIfOffered('accounts.list').catch(() => undefined);
  const usage = listIfOffered('usage.list').catch(() => undefined);
  const info = rpc.call('system.info').catch(() => undefined);
  const [settings, chats, agents, people, activity, todos, open, finished, state] = await Promise.all([
    rpc.call('settings.get'),
    listIfOffered('chats.list', { includeHidden: true }),
    rpc.call('agents.list', { includeArchived: true }),
    listIfOffered('people.list'),
    listIfOffered('agents.activity'),
    allOf((part) => listIfOffered('todos.list', part), 200),
    openTasks(),
    finishedSince > 0 ? finishedTasks({ completedSince: finishedSince }) : [],
    rpc.call('ui.state'),
  ]);
  return {
    settings,
    chats,
    agents,
    people,
    activity,
    open,
    otherTasks: [...todos, ...finished],
    readSince: finishedSince,
    state,
    askedAt,
    accounts: await accounts,
    usage: await usage,
    info: await info,
  };
}

export function hasOlderTasks({ open }: InitialData): boolean {
  return open.length === tasksAtOnce;
}

/** The open tasks that the first list had no room for. */
export async function loadOlderTasks({ open }: InitialData): Promise<TaskView[]> {
  const older: TaskView[] = [];
  for (let last = open; last.length === tasksAtOnce; older.push(...last)) last = await openTasks(last.at(-1));
  return older;
}

/** The newest first. */
function openTasks(last?: TaskView): Promise<TaskView[]> {
  const olderThan = last && { createdAt: last.createdAt, id: last.id };
  return listIfOffered('tasks.list', { status: openStatuses, newest: true, olderThan, limit: tasksAtOnce });
}

/** What has ended since a time. */
export function finishedTasks(
  filter: Pick<Sent<'tasks.list'>, 'completedSince' | 'completedBefore' | 'assigneeKind'>,
): Promise<TaskView[]> {
  const whole = { ...filter, status: closedStatuses, includeSteps: true };
  return allOf((part) => listIfOffered('tasks.list', { ...whole, ...part }), 500);
}

/** What this connection may not read counts as empty. */
async function listIfOffered<Name extends ListMethod>(
  method: Name,
  ...params: CallArguments<Name>
): Promise<Result<Name> | never[]> {
  if (!isAllowed(method)) return [];
  return rpc.call(method, ...params).catch((error) => (failedWith(error, 'forbidden') ? [] : Promise.reject(error)));
}
