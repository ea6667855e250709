import { dropUndefined } from '../../../../common/columns.ts';
import { isId } from '../../../../common/ids.ts';
import { percentDecoded } from '../../../../common/percent-decoded.ts';
import { isStamp } from '../../../../common/stamps.ts';

interface TasksRoute {
  view: 'tasks';
  task?: string;
  date?: string;
  owner?: string;
}

interface TeamRoute {
  view: 'team';
  agentId?: string;
  splitId?: string;
  work?: true;
  prompt?: true;
  personId?: string;
  addPerson?: true;
}

export type Route =
  | { view: 'chat'; id: string }
  | { view: 'chats' }
  | { view: 'calls'; chat?: string }
  | { view: 'settings'; section?: string; row?: string }
  | TasksRoute
  | TeamRoute;

/** What stands behind a view's name in the address. */
const readers: Record<Route['view'], (pieces: string[], query: URLSearchParams) => Route> = {
  chat: ([id]) => (id ? { view: 'chat', id } : { view: 'chats' }),
  chats: () => ({ view: 'chats' }),
  calls: ([chat]) => dropUndefined({ view: 'calls', chat }),
  tasks: ([task], query) => tasksRoute(task, query),
  team: teamRoute,
  settings: ([section, row]) =>
    section === 'agents' ? { view: 'team' } : dropUndefined({ view: 'settings', section, row }),
};

export function parseRoute(hash: string): Route {
  const [path = '', query] = hash.replace(/^#\/?/, '').split('?');
  const [view = '', ...pieces] = path.split('/').filter(Boolean).map(percentDecoded);
  return Object.hasOwn(readers, view)
    ? readers[view as Route['view']](pieces, new URLSearchParams(query))
    : { view: 'tasks' };
}

export function routeHash(route: Route): string {
  const path = [route.view, ...piecesOf(route)].flatMap((piece) => (piece ? encodeURIComponent(piece) : [])).join('/');
  const query = route.view === 'tasks' ? queryOf({ date: route.date, owner: route.owner }) : '';
  return `#/${path}${query && `?${query}`}`;
}

/** Takes a `token=` item out of a hash, wherever it stands. */
export function splitToken(hash: string): { token?: string; rest: string } {
  const item = /(?<=[#?&])token=([^&]*)&?/;
  const token = item.exec(hash)?.[1];
  if (token === undefined) return { rest: hash };
  return { token: percentDecoded(token), rest: hash.replace(item, '').replace(/[#?&]$/, '') };
}

function tasksRoute(piece: string | undefined, query: URLSearchParams): TasksRoute {
  const date = query.get('date') ?? '';
  return dropUndefined({
    view: 'tasks',
    task: isId(piece) || isStamp(piece) ? piece : query.get('task') || undefined,
    date: isCalendarDay(date) ? date : undefined,
    owner: query.get('owner') || undefined,
  });
}

function teamRoute([first, second, third]: string[]): TeamRoute {
  const view = 'team';
  if (first === 'person')
    return second === 'new' ? { view, addPerson: true } : dropUndefined({ view, personId: second });
  if (second === 'split' && third) return { view, agentId: first, splitId: third };
  if (second === 'work' || second === 'prompt') return { view, agentId: first, [second]: true };
  return dropUndefined({ view, agentId: first });
}

function piecesOf(route: Route): (string | undefined)[] {
  switch (route.view) {
    case 'chat':
      return [route.id];
    case 'chats':
      return [];
    case 'calls':
      return [route.chat];
    case 'settings':
      return [route.section, route.row];
    case 'tasks':
      return [route.task];
    case 'team':
      return teamPieces(route);
  }
}

function teamPieces({ addPerson, personId, agentId, splitId, work, prompt }: TeamRoute): (string | undefined)[] {
  if (addPerson || personId) return ['person', addPerson ? 'new' : personId];
  if (!agentId) return [];
  if (splitId) return [agentId, 'split', splitId];
  return [agentId, work ? 'work' : prompt && 'prompt'];
}

function queryOf(fields: Record<string, string | undefined>): string {
  const given = Object.entries(fields).flatMap(([name, value]) =>
    value ? `${name}=${encodeURIComponent(value)}` : [],
  );
  return given.join('&');
}

function isCalendarDay(text: string): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(text) && new Date(text).toJSON()?.startsWith(text) === true;
}
