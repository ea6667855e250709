// What to call records where a menu or a list offers them: by name, and namesakes with what people know of them besides.
import { lastActivity } from '../../../common/chats/chat-list-rules.ts';
import { humanId } from '../../../common/ids.ts';
import { toldApart } from '../../../common/named.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { DeviceView } from '../../../common/records/device.ts';
import type { Task } from '../../../common/records/task.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import { dayAndTime } from '../../../common/time/format-time.ts';
import { resolveZone } from '../../../common/time/zone.ts';
import { activeMembers } from './chats/chat-members.ts';
import type { Chat } from './chats/chat-store.ts';
import { chatTitle } from './chats/chat-title.ts';
import { authorName } from './organisation.ts';

const timeOf = (at: number | undefined) => (at ? dayAndTime(at, resolveZone(), Date.now()) : undefined);
const nameOf = ({ name }: { name: string }) => name;

/** By id. */
export function chatNames(chats: readonly Chat[]): Map<string, string> {
  const people = (chat: Chat) =>
    activeMembers(chat)
      .flatMap(({ memberId }) => (memberId === humanId ? [] : authorName(memberId)))
      .join(', ');
  return byId(chats, toldApart(chats, chatTitle, [people, (chat) => timeOf(lastActivity(chat))]));
}

export function agentNames(agents: readonly Agent[]): Map<string, string> {
  return byId(agents, toldApart(agents, nameOf, [({ role }) => role, ({ createdAt }) => `since ${timeOf(createdAt)}`]));
}

export function taskNames(tasks: readonly Task[]): Map<string, string> {
  const holder = (task: Task) => (task.assigneeKind === 'team' ? 'Team' : authorName(assigneeOf(task)));
  const since = ({ createdAt }: Task) => `since ${timeOf(createdAt)}`;
  return byId(
    tasks,
    toldApart(tasks, ({ title }) => title, [holder, since]),
  );
}

/** Also of phones and browsers. */
export function deviceNames(
  pcs: readonly Pick<DeviceView, 'id' | 'name' | 'userName' | 'pairedAt'>[],
): Map<string, string> {
  return byId(pcs, toldApart(pcs, nameOf, [({ userName }) => userName, ({ pairedAt }) => timeOf(pairedAt)]));
}

function byId(records: readonly { id: string }[], names: readonly string[]): Map<string, string> {
  return new Map(records.map(({ id }, index) => [id, names[index] ?? id]));
}
