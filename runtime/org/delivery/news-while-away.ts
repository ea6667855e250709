import { humanId } from '../../../common/ids.ts';
import { notificationAllowed } from '../../../common/notice-kinds.ts';
import type { Notice } from '../../../common/notices.ts';
import { messageFromRow } from '../../../common/records/message.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { noticedLine, unreadBy, wordsLine } from '../../storage/chats/line-conditions.ts';
import { companysAmong } from '../../visibility/company-chats.ts';
import { lineNotices } from './notify-humans.ts';

/** What was here before the link came up. */
interface Held {
  row: number;
  todos: string[];
}

const held = ['notices', 'before-link'] as const;
const begun = ['notices', 'begun'] as const;
/** A notice of what was said while the link came up may come behind it. */
const restMs = 2 * secondMs;
const maxLines = 200;
const pressing: readonly Notice['kind'][] = ['todo', 'important', 'reply'];

/**
 * The company's PCs tell a member's PC of each line and to-do, and nobody of what came while that was off, asleep or cut off.
 * So it tells its person by itself, once it has all of it: in one notice, of what they have not read elsewhere.
 */
export function tellOfNewsWhileAway(services: Services, timers: Timers = unrefTimers): () => void {
  const { kv, clock, bus, sync, pcs, log } = services;
  /** The chats and to-dos of which the company's PC has told since the link came up. */
  const told = new Set<string>();
  let timer: unknown;
  const isFirms = (id: string) => {
    const pc = pcs.store.get(id);
    return pc !== undefined && pcs.isFirms(pc);
  };
  const tell = () => {
    const before = kv.get<Held>(...held);
    kv.delete(...held);
    if (before) tellNews(services, before, told);
    told.clear();
  };

  const stops = [
    bus.on('notify', (notice) => {
      if (notice.kind === 'call' || !kv.has(...held)) return;
      for (const id of [notice.conversationId, notice.taskId]) if (id) told.add(id);
    }),
    sync.links.join({
      online(id) {
        if (isFirms(id) && !kv.has(...held)) kv.set(...held, heldNow(services), clock.now());
      },
      told(id) {
        if (!isFirms(id)) return;
        // What a new PC gets at first is history.
        if (!kv.has(...begun)) {
          kv.set(...begun, true, clock.now());
          kv.delete(...held);
        }
        if (!kv.has(...held)) return;
        timers.clear(timer);
        timer = timers.set(() => guarded(log, 'news while away not told', tell), restMs);
      },
    }),
  ];
  return () => {
    timers.clear(timer);
    for (const stop of stops) stop();
  };
}

function heldNow({ db }: Pick<Services, 'db'>): Held {
  const row = Number(db.get('SELECT max(rowid) AS row FROM messages')?.row ?? 0);
  return { row, todos: openTodos({ db }).map(({ id }) => id) };
}

function openTodos({ db }: Pick<Services, 'db'>): { id: string; title: string }[] {
  return db.all<{ id: string; title: string }>(
    `SELECT id, title FROM tasks WHERE assignee_kind = 'human' AND coalesce(assignee_id, 'human') = 'human'
     AND status = 'open' AND created_by <> 'human'`,
  );
}

function tellNews(services: Services, before: Held, told: ReadonlySet<string>): void {
  const todos = missedTodos(services, before.todos, told);
  const lines = missedLines(services, before.row, told).filter(
    ({ taskId }) => !todos.some((todo) => todo.taskId === taskId),
  );
  const all = [...todos, ...lines];
  const [first] = all;
  if (!first) return;
  if (all.length === 1) {
    services.notifications.showHere(first);
    return;
  }
  const chatIds = new Set(all.map(({ conversationId }) => conversationId));
  const counts = [
    lines.length > 0 && countOf(lines.length, 'new message'),
    todos.length > 0 && countOf(todos.length, 'new to-do'),
  ];
  services.notifications.showHere({
    kind: pressing.find((kind) => all.some((notice) => notice.kind === kind)) ?? 'reply',
    title: presentTexts(counts).join(' and '),
    body: [...new Set(all.map(({ title }) => title))].sort().join(', '),
    tag: 'while-away',
    ...(chatIds.size === 1 && first.conversationId
      ? { conversationId: first.conversationId }
      : { route: lines.length > 0 ? '#/chats' : '#/tasks' }),
  });
}

function missedLines(services: Services, row: number, told: ReadonlySet<string>): Notice[] {
  const { db, chats } = services;
  const lines = db
    .all(
      `SELECT m.* FROM messages m JOIN members own ON own.conversation_id = m.conversation_id
       WHERE m.rowid > ? AND own.member_id = 'human' AND own.left_at IS NULL AND ${unreadBy('own')}
         AND m.author_id <> 'human' AND ${wordsLine} AND ${noticedLine}
       ORDER BY m.rowid DESC LIMIT ${maxLines}`,
      [row],
    )
    .map(messageFromRow);
  const companys = companysAmong(services, 'conversations', [...new Set(lines.map((line) => line.conversationId))]);
  return lines.flatMap((line) => {
    if (!companys.has(line.conversationId) || told.has(line.conversationId)) return [];
    const chat = chats.summary(line.conversationId);
    return lineNotices(services, line, chat, line.priority === 'important').flatMap(({ person, notice }) =>
      person === humanId && notificationAllowed(chat.settings, notice.kind) ? notice : [],
    );
  });
}

function missedTodos(
  services: Pick<Services, 'db' | 'kv'>,
  before: readonly string[],
  told: ReadonlySet<string>,
): Notice[] {
  const known = new Set(before);
  const fresh = openTodos(services).filter(({ id }) => !known.has(id) && !told.has(id));
  const companys = companysAmong(
    services,
    'tasks',
    fresh.map(({ id }) => id),
  );
  return fresh.flatMap(({ id, title }) => (companys.has(id) ? { kind: 'todo', title, body: '', taskId: id } : []));
}
