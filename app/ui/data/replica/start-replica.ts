import { batch, effect, untracked } from '@preact/signals';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { forgetPerson } from '../../foundation/link/enter-company.ts';
import { replicaEvents, serve } from '../../foundation/link/native/open-native-link.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { session } from '../../foundation/link/session.ts';
import { kvEntries, kvRemoveAll, kvSetAll } from '../../foundation/storage/idb-kv.ts';
import { replaceChats } from '../chats/chat-store.ts';
import { hearOnlyOpenChat } from '../chats/recent-chats.ts';
import { pageSize } from '../lines/chat-lines.ts';
import { forgetSettledLines, maxKeptChats, putLine, seedLines } from '../lines/lines-store.ts';
import { offlineSince, storeLoaded } from '../load/store-state.ts';
import { applyOfflineSnapshot } from '../offline/offline-snapshot.ts';
import { offlineStore } from '../offline/offline-store.ts';
import { agentList, liveRuns, peopleList } from '../organisation.ts';
import { replaceTasks } from '../tasks/task-store.ts';
import { answerCalls } from './answer-calls.ts';
import { HistoryPages } from './history-pages.ts';
import { LocalChatStore, type Told, toldHere } from './local-chat-store.ts';
import { type UnitStorage, UnitsStore } from './units-store.ts';

const storage: UnitStorage = { entries: kvEntries, write: kvSetAll };

/**
 * Keeps the phone's replica. Once a PC has filled it, the page reads its records there, with a link and without; until
 * then this gives false, and the page reads from the PC to the end of its visit.
 */
export async function startReplica(): Promise<boolean> {
  const units = new UnitsStore(storage);
  serveReplica(units);
  rpc.refused.subscribe((refused) => refused === 4403 && void units.forget().then(forgetPerson, forgetPerson));
  if (!(await UnitsStore.isFilled(storage).catch(() => false))) return false;

  const running = new Set<string>();
  const store = new LocalChatStore({ running, countsUnread: () => session.peek()?.kind !== 'person' });
  units.onChange = (changes) => tell(store.apply(changes));
  const filled = units.open().then((held) => store.apply(held));
  takeCalls(store, filled);
  const snapshot = await offlineStore.readApp().catch(() => undefined);
  if (snapshot) applyOfflineSnapshot(snapshot);
  await filled;
  for (const event of toldHere) replicaEvents.add(event);
  hearOnlyOpenChat();
  showRecords(store);
  followRuns(store, running);
  return true;
}

/** The page may already show its snapshot, and ask for more, while the replica is still being read. */
function takeCalls(store: LocalChatStore, filled: Promise<unknown>): void {
  const isOnline = () => rpc.isOpen;
  const chatChanged = (id: string) => tell(store.told([id]));
  const answer = answerCalls({ store, pages: new HistoryPages(store, isOnline), isOnline, chatChanged });
  rpc.standIn = (...call) => filled.then(() => answer(...call) ?? call[2]());
  filled.then(
    () => (rpc.standIn = answer),
    () => (rpc.standIn = undefined),
  );
  rpc.onOpen(() => {
    for (const [id, messageId] of store.readHere) rpc.call('chats.markRead', { id, messageId }).catch(() => {});
  });
}

/** In the place of the snapshot's, which is older. What only the snapshot has stays. */
function showRecords(store: LocalChatStore): void {
  const { chats } = store;
  batch(() => {
    if (!storeLoaded.peek()) offlineSince.value = Math.max(0, ...chats.map(({ lastMessageAt = 0 }) => lastMessageAt));
    storeLoaded.value = true;
    agentList.value = store.agents;
    peopleList.value = store.people;
    replaceTasks(store.tasks);
    replaceChats(chats);
    for (const [place, { id, last }] of chats.toSorted(newestFirst).entries()) {
      // The snapshot's lines may bear a PC's numbers.
      forgetSettledLines(id);
      const lines = place < maxKeptChats ? store.linesOf(id).slice(-pageSize) : [];
      if (last && !seedLines(id, lines)) putLine(last, { create: true, mayLoad: false });
    }
  });
  kvRemoveAll('chat-lines:').catch(() => {});
}

/** Whose marks count, and which tasks are at work, the page learns from the PC. */
function followRuns(store: LocalChatStore, running: Set<string>): void {
  let kind = session.peek()?.kind;
  effect(() => {
    const isOther = kind !== session.value?.kind;
    kind = session.value?.kind;
    if (isOther) untracked(() => tell(store.told()));
  });
  liveRuns.subscribe((runs) => {
    const now = new Set(runs.flatMap(({ taskId }) => taskId ?? []));
    const changed = [...now, ...running].filter((id) => now.has(id) !== running.has(id));
    running.clear();
    for (const id of now) running.add(id);
    tell(store.toldOfTasks(changed));
  });
}

function tell(events: readonly Told[]): void {
  batch(() => {
    for (const told of events) rpc.receiveFrame(told);
  });
}

function newestFirst(a: ChatSummary, b: ChatSummary): number {
  return (b.lastMessageAt ?? 0) - (a.lastMessageAt ?? 0);
}

/** What the company's PC asks of a phone that it keeps up to date. */
function serveReplica(units: UnitsStore): void {
  serve('sync.lists', () => ({ users: [], devices: [] }));
  serve('sync.have', (params) => units.have(params));
  serve('sync.units', (params) => units.take(params));
  serve('sync.seen', () => ({ ok: true }));
}
