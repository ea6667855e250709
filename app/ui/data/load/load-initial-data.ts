import type { CallArguments, Method, Result } from '../../../../common/methods/methods.ts';
import { openStatuses } from '../../../../common/tasks/task-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';

type ListMethod = { [Name in Method]: Result<Name> extends unknown[] ? Name : never }[Method];

export type InitialData = Awaited<ReturnType<typeof loadInitialData>>;

/** The page's working set, read side by side. */
export async function loadInitialData() {
  const [settings, chats, agents, people, activity, todos, tasks, state] = await Promise.all([
    rpc.call('settings.get'),
    listIfOffered('chats.list', { includeHidden: true }),
    rpc.call('agents.list', { includeArchived: true }),
    listIfOffered('people.list'),
    listIfOffered('agents.activity'),
    listIfOffered('todos.list', { limit: 200 }),
    listIfOffered('tasks.list', { status: openStatuses }),
    rpc.call('ui.state'),
  ]);
  return { settings, chats, agents, people, activity, todos, tasks, state };
}

/** What this connection may not read counts as empty. */
async function listIfOffered<Name extends ListMethod>(
  method: Name,
  ...params: CallArguments<Name>
): Promise<Result<Name> | never[]> {
  if (!canCall(method)) return [];
  return rpc.call(method, ...params).catch((error) => (failedWith(error, 'forbidden') ? [] : Promise.reject(error)));
}
