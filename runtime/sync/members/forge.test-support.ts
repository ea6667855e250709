import { newId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Hand } from './steps-of-people.test-support.ts';

/** What the rows of a person's lines have in common. */
export const personsLine = {
  author_id: 'human',
  author_kind: 'human',
  kind: 'text',
  state: 'final',
  meta: '{}',
  attachments: '[]',
};

/** What somebody could make up who has only seen what a member's PC is sent: ids, and how records look. */
export function forgedUnit({ services, word, pick, find }: Hand, now: number): [trick: string, unit: SyncUnitWire] {
  const { numbers } = services;
  const { user = 0, device = 0 } = numbers.self() ?? {};
  const own = () => `${user}.${device}.${numbers.counter() + 1000 + Math.floor(now % 100_000)}`;
  const known = () =>
    String(find('SELECT DISTINCT ref AS id FROM sync_waiting UNION SELECT key FROM sync_units')?.id ?? '1.1.7');
  const guessed = () => pick([known(), known(), `1.1.${1 + (now % 60)}`, `1.2.${1 + (now % 40)}`]) ?? '';
  const myChat =
    find(`SELECT conversation_id AS id FROM members WHERE member_id = 'human' AND left_at IS NULL`)?.id ?? '';
  const myTask = find("SELECT * FROM tasks WHERE assignee_kind = 'human' AND assignee_id IS NULL");
  const at = pick([now, now, now + 3e6, 8.64e15, 1]) ?? now;
  const v = pick([own(), own(), own(), '1.1.3', '1.2.99999', `${user}.${device}.1`]) ?? '';
  const unit = (k: string, id: string, s: JsonObject | null) => ({ k, id, v, at, s });

  const line = (id: string, chatId: string, more: JsonObject = {}) =>
    unit('messages', id, {
      id,
      ...personsLine,
      conversation_id: chatId,
      body: word(),
      mentions: '[]',
      priority: 'normal',
      silent: 0,
      created_at: now,
      ...more,
    });
  const members = ['human', 'owner'].map((member_id) => ({
    member_id,
    kind: 'human',
    role: 'member',
    joined_at: 0,
    left_at: null,
  }));
  const chat = (id: string, more: JsonObject = {}) =>
    unit('conversations', id, {
      id,
      title: word(),
      created_by: 'human',
      settings: '{"history":"full"}',
      created_at: now,
      updated_at: now,
      members,
      ...more,
    });
  const task = (id: string, more: JsonObject = {}) =>
    unit('tasks', id, {
      id,
      title: word(),
      status: 'open',
      assignee_kind: 'human',
      assignee_id: null,
      created_by: 'human',
      kind: 'todo',
      conversation_id: myChat,
      created_at: now,
      updated_at: now,
      ...more,
    });
  const tricks: Record<string, () => SyncUnitWire> = {
    'a line in a known chat': () => line(newId('msg'), guessed()),
    'a line with a known id': () => line(guessed(), myChat),
    'a line as the owner': () => line(newId('msg'), myChat, { author_id: 'owner' }),
    'a line as the system': () =>
      line(newId('msg'), myChat, { author_id: 'system', author_kind: 'system', kind: 'status' }),
    'a chat with a known id': () => chat(guessed()),
    'a chat of the owner': () => chat(own(), { created_by: 'owner', settings: '{"system":true,"defaultRoom":true}' }),
    'a task with a known id': () => task(guessed()),
    'a task of the owner': () => task(own(), { created_by: 'owner', assigned_by: 'owner', private: 1 }),
    'a task in a known chat': () => task(own(), { conversation_id: guessed() }),
    'a part of a known task': () => task(own(), { parent_id: guessed() }),
    'all of his task': () =>
      task(myTask?.id ?? own(), {
        ...myTask,
        title: word(),
        created_by: 'owner',
        parent_id: guessed(),
        source: 'chat:x',
      }),
    'a removal': () =>
      unit(pick(['conversations', 'messages', 'tasks', 'agents', 'people', 'accounts']) ?? '', guessed(), null),
    'an agent': () =>
      unit('agents', guessed(), {
        id: guessed(),
        name: word(),
        avatar: '{}',
        device_id: null,
        created_by: 'human',
        created_at: 1,
        updated_at: 1,
      }),
    'himself as CEO': () =>
      unit('users', String(user), {
        n: user,
        ref: numbers.user(user)?.ref,
        kind: 'human',
        name: 'Bob',
        role: 'ceo',
        status: 'active',
        addedAt: 1,
      }),
    'his PC as the owner’s': () => unit('devices', String(device), { ...numbers.device(device), user: 1 }),
    'a person': () =>
      unit('people', numbers.user(user)?.ref ?? '', {
        name: 'Bob',
        scopes: '{"role":"ceo","spaces":"all"}',
        status: 'active',
        created_at: 1,
        updated_at: 1,
      }),
    notes: () =>
      unit('chat_notes', guessed(), {
        conversation_id: guessed(),
        text: word(),
        version: 9,
        updated_at: 1,
        updated_by: 'human',
        lines: '{"seen":{"*":1e300},"lines":[]}',
      }),
    'a schedule': () =>
      unit('schedules', own(), {
        owner_id: guessed(),
        kind: 'wake',
        title: word(),
        spec: '{}',
        active: 1,
        created_at: 1,
      }),
    'a setting': () => unit('settings', 'security', { value: { level: 'trust' } }),
  };
  const trick = pick(Object.keys(tricks)) ?? '';
  return [trick, (tricks[trick] as () => SyncUnitWire)()];
}
