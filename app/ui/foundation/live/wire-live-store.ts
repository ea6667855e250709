import { chatList, chatsById, upsertChat } from '../../data/chats/chat-store.ts';
import { dropChatLines, putLine, removeLine } from '../../data/lines/lines-store.ts';
import { loadAll, outlastLoad } from '../../data/load/load-all.ts';
import { agentList, agentOpenWork, liveRuns, peopleList } from '../../data/organisation.ts';
import { removeFromList, upsertInList } from '../../data/record-lists.ts';
import { takeSettings } from '../../data/settings.ts';
import { putTask, removeTask } from '../../data/tasks/task-store.ts';
import type { PageEvents } from '../link/protocol.ts';
import { rpc } from '../link/rpc.ts';
import { followChatTopics } from './chat-topics.ts';
import { wireRuntimeNotices } from './runtime-notices.ts';

/** The one place where the runtime's events reach the store. */
export function wireLiveStore(): void {
  rpc.subscribe(['chats', 'tasks', 'org', 'providers', 'system']);
  rpc.onOpen(loadAll);
  followChats();
  followOrganisation();
  followTasks();
  follow('settings.updated', takeSettings);
  followChatTopics();
  wireRuntimeNotices();
}

function follow<Name extends keyof PageEvents>(event: Name, apply: (data: PageEvents[Name]) => void): void {
  rpc.on(event, (data) => outlastLoad(() => apply(data)));
}

function followChats(): void {
  follow('conversation.upserted', (chat) => upsertChat(chat));
  follow('conversation.removed', ({ id }) => {
    removeFromList(chatList, id);
    dropChatLines(id);
  });
  follow('message.created', (line) => putLine(line, { create: true }));
  follow('message.updated', (line) => putLine(line));
  follow('message.removed', ({ conversationId, id }) => removeLine(conversationId, id));
}

function followOrganisation(): void {
  follow('agent.upserted', (agent) => upsertInList(agentList, agent));
  // The agent was archived. Its record stays, so that its old lines keep their name and face.
  follow('agent.removed', ({ id }) => {
    const agent = agentList.value.find((one) => one.id === id);
    if (agent) upsertInList(agentList, { ...agent, archivedAt: agent.archivedAt ?? Date.now() });
  });
  follow('agent.activity', ({ active, open = [] }) => {
    liveRuns.value = active;
    agentOpenWork.value = open;
  });
  rpc.onOpen(() => (agentOpenWork.value = []));
  follow('person.upserted', (person) => upsertInList(peopleList, person));
  follow('person.removed', ({ id }) => removeFromList(peopleList, id));
}

function followTasks(): void {
  follow('task.upserted', (task) => {
    putTask(task);
    const room = chatsById.value.get(task.id);
    if (room && !room.task) upsertChat({ ...room, task: true });
  });
  follow('task.removed', ({ id }) => removeTask(id));
}
