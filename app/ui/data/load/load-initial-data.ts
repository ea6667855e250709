import type { CallArguments, Method, Result } from '../../../../common/methods/methods.ts';
import { closedStatuses, openStatuses } from '../../../../common/tasks/task-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { isAllowed } from '../../foundation/link/session.ts';

export const openAtOnce = 1000;
export const todosAtOnce = 200;
export const finishedAtOnce = 500;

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
    listIfOffered('todos.list', { limit: todosAtOnce }),
    listIfOffered('tasks.list', { status: openStatuses, newest: true, limit: openAtOnce }),
    finishedSince > 0
      ? listIfOffered('tasks.list', {
          status: closedStatuses,
          completedSince: finishedSince,
          includeSteps: true,
          limit: finishedAtOnce,
        })
      : [],
    rpc.call('ui.state'),
  ]);
  return {
    settings,
    chats,
    agents,
    people,
    activity,
    open,
    todos,
    finished,
    readSince: finishedSince,
    state,
    askedAt,
    accounts: await accounts,
    usage: await usage,
    info: await info,
  };
}

/** One of the lists had no room for all. */
export function hasMoreTasks({ open, todos, finished }: InitialData): boolean {
  return open.length === openAtOnce || todos.length === todosAtOnce || finished.length === finishedAtOnce;
}

/** What this connection may not read counts as empty. */
export async function listIfOffered<Name extends ListMethod>(
  method: Name,
  ...params: CallArguments<Name>
): Promise<Result<Name> | never[]> {
  if (!isAllowed(method)) return [];
  return rpc.call(method, ...params).catch((error) => (failedWith(error, 'forbidden') ? [] : Promise.reject(error)));
}
