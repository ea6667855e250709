import { batch } from '@preact/signals';
import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { SessionInfo } from '../../../../common/records/session-info.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { currentChatId, replaceChats } from '../chats/chat-store.ts';
import { applyServerDrafts } from '../drafts/drafts.ts';
import { areLinesStale } from '../lines/line.ts';
import {
  forgetDeletedLines,
  forgetSettledLines,
  linesOf,
  putLine,
  queueLinesLoad,
  startLoadGeneration,
} from '../lines/lines-store.ts';
import { accountList, reloadModels, usageList } from '../models.ts';
import { agentList, liveActivity, peopleList } from '../organisation.ts';
import { takeSettings } from '../settings.ts';
import { finishedSince, putTasks, replaceTasks } from '../tasks/task-store.ts';
import { hasMoreTasks, type InitialData, loadInitialData } from './load-initial-data.ts';
import { loadError, offlineSince, storeLoaded, systemInfo } from './store-state.ts';

const maxStaleReloads = 20;
const sessionLastsMs = 6 * hourMs;

let failures = 0;
let retry: ReturnType<typeof setTimeout> | undefined;
let renewal: ReturnType<typeof setTimeout> | undefined;
let changesDuringLoad: (() => void)[] | undefined;

/** Makes a change now, and again after a load in flight, whose answers may be older than it. */
export function outlastLoad(change: () => void): void {
  changesDuringLoad?.push(change);
  change();
}

/** Fills the store; runs at every opening of the link, and again after a failure while the link stays open. */
export async function loadAll(): Promise<void> {
  startLoadGeneration();
  clearTimeout(retry);
  const changes: (() => void)[] = [];
  changesDuringLoad = changes;
  try {
    keepSession(await rpc.call('session.info'));
    const data = await loadInitialData(finishedSince.peek());
    // The link has opened again meanwhile, and a newer load is on its way.
    if (changesDuringLoad !== changes) return;
    batch(() => {
      fillStore(data);
      for (const change of changes) change();
    });
    if (hasMoreTasks(data)) {
      const all = await (await import('./all-tasks.ts')).allTasks(data);
      if (changesDuringLoad !== changes) return;
      batch(() => {
        replaceTasks(all, data.readSince);
        for (const change of changes) change();
      });
    }
    failures = 0;
    if (canCall('models.list')) reloadModels().catch(() => {});
  } catch (error) {
    loadError.value = (error instanceof Error && error.message) || 'Could not load data.';
    if (rpc.isOpen) retry = setTimeout(() => rpc.isOpen && loadAll(), backoffDelay(++failures, backoffTable.page));
  } finally {
    if (changesDuringLoad === changes) changesDuringLoad = undefined;
  }
}

/** Its ticket for files ends after half a day at the earliest. */
function keepSession(info: SessionInfo): void {
  session.value = info;
  clearTimeout(renewal);
  renewal = setTimeout(() => rpc.call('session.info').then(keepSession, () => {}), sessionLastsMs);
}

function fillStore(data: InitialData): void {
  const { settings, chats, agents, people, activity, readSince, state, accounts, usage, info, askedAt } = data;
  const tasks = [...data.open, ...data.todos, ...data.finished];
  takeSettings(settings);
  replaceChats(chats);
  agentList.value = agents;
  peopleList.value = people;
  liveActivity.value = activity;
  if (accounts) accountList.value = accounts;
  if (usage) usageList.value = usage;
  if (info) systemInfo.value = info;
  if (hasMoreTasks(data)) putTasks(tasks);
  else replaceTasks(tasks, readSince);
  if (canCall('ui.saveDraft')) applyServerDrafts(state, askedAt);
  loadError.value = null;
  storeLoaded.value = true;
  offlineSince.value = null;
  if (currentChatId.value) queueLinesLoad(currentChatId.value);
  takeLastLines(chats);
}

function takeLastLines(chats: readonly ChatSummary[]): void {
  const lines = chats.flatMap(({ last }) => last ?? []).sort((a, b) => b.createdAt - a.createdAt);
  for (const { id, last } of chats) if (!last) forgetDeletedLines(id);
  const stale = lines.filter((line) => areLinesStale(linesOf(line.conversationId), line));
  for (const { conversationId } of stale.slice(maxStaleReloads)) forgetSettledLines(conversationId);
  for (const line of lines) putLine(line, { create: true, mayLoad: false });
  for (const { conversationId } of stale.slice(0, maxStaleReloads)) queueLinesLoad(conversationId);
}
