import { effect } from '@preact/signals';
import { clamp } from '../../../common/clamp.ts';
import type { Method } from '../../../common/methods/methods.ts';
import { momentAt, nextAttentionAt } from '../../../common/tasks/attention.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { pageTimeZone } from '../data/calendar/calendar-window.ts';
import { chatsById, currentChatId, removeChat, upsertChat } from '../data/chats/chat-store.ts';
import { recentChatIds } from '../data/chats/recent-chats.ts';
import { hasAgentsElsewhere } from '../data/company-pcs.ts';
import { deviceList } from '../data/devices.ts';
import { followServerDrafts, strandDraft } from '../data/drafts/drafts.ts';
import { holdLines, mayMissLines, putLine, removeLine } from '../data/lines/lines-store.ts';
import { loadAll, outlastLoad } from '../data/load/load-all.ts';
import { updateState } from '../data/load/store-state.ts';
import { accountList, clearSignInFailure, modelList, signInFailures, usageList } from '../data/models.ts';
import { agentList, agentOpenWork, liveActivity, peopleList } from '../data/organisation.ts';
import { removeFromList, upsertInList } from '../data/record-lists.ts';
import { takeSettings } from '../data/settings.ts';
import { attentionClock, humanTodos, putTask, removeTask } from '../data/tasks/task-store.ts';
import { fetchCode } from '../foundation/link/fetch-code.ts';
import type { PageEvents } from '../foundation/link/page-events.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall, isAllowed } from '../foundation/link/session.ts';

/** The one place where the runtime's events reach the store. */
export function wireLiveStore(): void {
  rpc.subscribe(['chats', 'tasks', 'org', 'providers', 'system']);
  rpc.onOpen(loadAll);
  followChats();
  followOrganisation();
  followTasks();
  followModels();
  follow('settings.updated', takeSettings);
  follow('update.state', (state) => (updateState.value = state));
  followChatTopics();
  effect(() => (currentChatId.value ? holdLines(currentChatId.value) : undefined));
  // Only its PC tells whether an agent is the company's.
  effect(() => (hasAgentsElsewhere.value ? deviceList.hold() : undefined));
  armAttentionClock();
  wireLaterParts();
  fetchCode(
    () => import('./runtime-notices.ts'),
    ({ wireRuntimeNotices }) => wireRuntimeNotices(),
  );
}

function follow<Name extends keyof PageEvents>(event: Name, apply: (data: PageEvents[Name]) => void): void {
  rpc.on(event, (data) => outlastLoad(() => apply(data)));
}

function followChats(): void {
  follow('conversation.upserted', (chat) => upsertChat(chat));
  follow('conversation.removed', ({ id }) => {
    strandDraft(id);
    removeChat(id);
  });
  rpc.on('draft.replaced', () => canCall('ui.saveDraft') && followServerDrafts().catch(() => {}));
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
    liveActivity.value = active;
    agentOpenWork.value = open;
  });
  rpc.onOpen(() => (agentOpenWork.value = []));
  follow('person.upserted', (person) => upsertInList(peopleList, person));
  follow('person.removed', ({ id }) => removeFromList(peopleList, id));
}

function followTasks(): void {
  follow('task.upserted', (task) => {
    putTask(task);
    const room = chatsById.peek(task.id);
    if (room && !room.task) upsertChat({ ...room, task: true });
  });
  follow('task.removed', ({ id }) => removeTask(id));
}

function followModels(): void {
  follow('account.upserted', (account) => {
    upsertInList(accountList, account);
    if (account.state === 'ok' || account.state === 'cooling') clearSignInFailure(account.id);
  });
  follow('account.removed', ({ id }) => {
    removeFromList(accountList, id);
    clearSignInFailure(id);
  });
  follow('account.sign_in_failed', ({ id, message }) => {
    signInFailures.value = { ...signInFailures.peek(), [id]: { message, at: Date.now() } };
  });
  follow('usage.updated', (usage) => (usageList.value = usage));
  follow('models.updated', (models) => (modelList.value = models));
}

/** Their code is fetched only from a runtime that has them. */
function wireLaterParts(): void {
  whenOffered('splits.list', async () => (await import('../data/splits/splits-cache.ts')).wireSplits());
  whenOffered('calendar.list', async () => (await import('../data/calendar/wire-calendar.ts')).wireCalendar());
}

function whenOffered(method: Method, wire: () => Promise<unknown>): void {
  let wired = false;
  effect(() => {
    if (wired || !isAllowed(method)) return;
    wired = true;
    wire().catch((error) => console.warn(`[ui] ${method} is not followed`, error));
  });
}

/** Hears the lines of the chat on screen and of the most recent ones. */
function followChatTopics(): void {
  let heard = new Set<string>();
  const topics = (ids: string[]) => ids.map((id) => `chat:${id}`);
  effect(() => {
    const wanted = new Set(recentChatIds.value);
    // The id on screen comes from the address, and one malformed topic would fail its whole batch.
    const shown = currentChatId.value;
    if (shown && /^[\w.:@-]{1,128}$/.test(shown)) wanted.add(shown);
    const dropped = [...heard].filter((id) => !wanted.has(id));
    rpc.unsubscribe(topics(dropped));
    rpc.subscribe(topics([...wanted].filter((id) => !heard.has(id))));
    heard = wanted;
    for (const id of dropped) mayMissLines(id);
  });
}

/** Runs `tick` just after a moment, and at the latest in a day; gives the function that cancels it. */
function tickAfter(moment: number, tick: () => void): () => void {
  const timer = setTimeout(tick, clamp(moment - Date.now() + 25, 0, dayMs));
  return () => clearTimeout(timer);
}

function armAttentionClock(): void {
  let cancel: (() => void) | undefined;
  const tick = () => {
    cancel?.();
    const now = Date.now();
    const due = nextAttentionAt(humanTodos.value, momentAt(now, pageTimeZone.value));
    attentionClock.value = now;
    cancel = due === undefined ? undefined : tickAfter(due, tick);
  };
  effect(tick);
}
