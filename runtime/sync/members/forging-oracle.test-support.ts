import type { Row } from '../../../common/columns.ts';
import type { Services } from '../../services.ts';
import { colleagueReadsFrom } from '../../visibility/chat-access.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';

const tables = {
  conversations: 'id',
  members: "conversation_id || '|' || member_id",
  messages: 'id',
  tasks: 'id',
  agents: 'id',
  people: 'id',
  users: 'n',
  devices: 'id',
  spaces: 'id',
  chat_notes: 'conversation_id',
  schedules: 'id',
  accounts: 'id',
  knowledge: 'id',
};

type Image = Map<string, Row>;

/** The rows that other devices could change. */
export function imageOf({ db }: Services): Image {
  return new Map(
    Object.entries(tables).flatMap(([table, key]) =>
      db
        .all(`SELECT ${key} AS image_key, * FROM ${table}`)
        .map((row): [string, Row] => [`${table}/${row.image_key}`, row]),
    ),
  );
}

/** What changed beyond what that member could do on the page; nothing when all is well. */
export function wrongChange(
  services: Services,
  before: Image,
  member: { personId: string; deviceId: string },
): string | undefined {
  const after = imageOf(services);
  for (const key of new Set([...before.keys(), ...after.keys()])) {
    const [was, is] = [before.get(key), after.get(key)];
    if (JSON.stringify(was) === JSON.stringify(is)) continue;
    const wrong = judge(services, before, key, was, is, member);
    if (wrong) return `${wrong} (${key}: ${JSON.stringify(is ?? was).slice(0, 300)})`;
  }
  return undefined;
}

const counting = {
  conversations: ['last_seq', 'last_message_at', 'updated_at'],
  members: ['read_seq'],
  messages: ['body', 'edited_at', 'seq'],
  tasks: [
    'title',
    'notes',
    'at',
    'minutes',
    'priority',
    'done_when',
    'status',
    'result',
    'completed_at',
    'waiting_on',
    'updated_at',
    'rev',
    'ledger',
  ],
};

function judge(
  services: Services,
  before: Image,
  key: string,
  was: Row | undefined,
  is: Row | undefined,
  { personId, deviceId }: { personId: string; deviceId: string },
): string | undefined {
  const table = key.slice(0, key.indexOf('/'));
  const reads = (chatId: unknown) => colleagueReadsFrom(services.db, personId, String(chatId)) !== undefined;
  if (!(table in counting)) return `changed ${table}`;
  if (!is) return `removed from ${table}`;
  // As on the page, whoever has to do with a task is in its room again once somebody changes the task.
  const isInRoomOfTask = () => colleagueCanSeeTask(services.db, personId, { id: String(is.conversation_id) });
  if (was && table === 'members' && isInRoomOfTask()) return undefined;
  if (was) {
    const allowed = counting[table as keyof typeof counting];
    const wrong = Object.keys(is).filter((column) => is[column] !== was[column] && !allowed.includes(column));
    if (wrong.length > 0) return `changed ${wrong} in ${table}`;
    if (table === 'messages' && is.author_id !== personId && !isAgentThere(services, is.author_id, deviceId))
      return "changed another's line";
    return table === 'tasks' && ![was.assignee_id, was.created_by, was.assigned_by].includes(personId)
      ? "changed another's task"
      : undefined;
  }
  // The page opens the room of a task when there is something to say about it.
  const isTheirRoom = () => colleagueCanSeeTask(services.db, personId, { id: String(is.id) });
  if (table === 'conversations')
    return is.created_by === personId || isTheirRoom() ? undefined : 'made a chat in another name';
  if (table === 'members')
    return before.has(`conversations/${is.conversation_id}`) ? 'let somebody into a chat' : undefined;
  if (table === 'messages') {
    if (!reads(is.conversation_id)) return 'wrote a line in a closed chat';
    const isTheirs =
      is.author_id === personId || is.kind === 'status' || isAgentThere(services, is.author_id, deviceId);
    return isTheirs ? undefined : 'wrote a line in another name';
  }
  if (is.created_by !== personId || is.assignee_id !== personId) return 'made a task in another name';
  if (is.conversation_id && !reads(is.conversation_id)) return 'made a task in a closed chat';
  return is.parent_id && !colleagueCanSeeTask(services.db, personId, { id: String(is.parent_id) })
    ? 'made a part of a closed task'
    : undefined;
}

function isAgentThere({ agents }: Services, id: unknown, deviceId: string): boolean {
  return agents.get(String(id))?.deviceId === deviceId;
}
