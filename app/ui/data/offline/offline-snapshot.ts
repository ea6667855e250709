// What the page shows when it opens while the PC cannot be reached.

import { batch } from '@preact/signals';
import { showsInPreview } from '../../../../common/chats/call-lines.ts';
import { asObject, asObjects, asText, isPlainObject } from '../../../../common/json.ts';
import { session } from '../../foundation/link/session.ts';
import { appointmentMonths } from '../calendar/appointment-months.ts';
import { chatList, replaceChats } from '../chats/chat-store.ts';
import { applyServerDrafts, collectDrafts } from '../drafts/drafts.ts';
import type { Line } from '../lines/line.ts';
import { isSettled } from '../lines/line.ts';
import { linesOf, seedLines } from '../lines/lines-store.ts';
import { offlineSince, storeLoaded, systemInfo } from '../load/store-state.ts';
import { accountList } from '../models.ts';
import { agentList, peopleList } from '../organisation.ts';
import { settingsValue } from '../settings.ts';
import { recentTasks, replaceTasks } from '../tasks/task-store.ts';

/** To be raised when a record of the snapshot changes its shape. */
export const offlineVersion = 7;
const snapshotTasks = 100;

export type OfflineSnapshot = ReturnType<typeof buildOfflineSnapshot>;

export function buildOfflineSnapshot(at: number) {
  return {
    v: offlineVersion,
    at,
    session: session.peek(),
    settings: settingsValue.peek(),
    systemInfo: systemInfo.peek(),
    conversations: chatList.peek().map((chat) => ({ ...chat, last: lastStoredLine(chat.id) })),
    agents: agentList.peek(),
    people: peopleList.peek(),
    tasks: recentTasks(snapshotTasks),
    accounts: accountList.peek(),
    appointments: appointmentMonths.peek(),
    ...collectDrafts(),
  };
}

/** A field of the wrong shape counts as empty. Within a version, the records are as this page wrote them. */
export function parseOfflineSnapshot(value: unknown): OfflineSnapshot | undefined {
  if (!isPlainObject(value) || value.v !== offlineVersion || !Number.isFinite(value.at)) return undefined;
  const record = (field: unknown) => (isPlainObject(field) ? field : null);
  const records = (field: unknown) => asObjects(field).filter(({ id }) => typeof id === 'string');
  const { kind, allowedMethods } = asObject(value.session);
  const hasSession = ['owner', 'device', 'person'].includes(asText(kind)) && Array.isArray(allowedMethods);
  const checked: Record<keyof OfflineSnapshot, unknown> = {
    v: value.v,
    at: value.at,
    session: hasSession ? value.session : null,
    settings: record(value.settings),
    systemInfo: record(value.systemInfo),
    conversations: records(value.conversations),
    agents: records(value.agents),
    people: records(value.people),
    tasks: records(value.tasks).filter(({ rev }) => typeof rev === 'number'),
    accounts: records(value.accounts),
    appointments: asObject(value.appointments),
    drafts: asObject(value.drafts),
    secretDrafts: asObject(value.secretDrafts),
    draftFiles: asObject(value.draftFiles),
    draftIds: asObject(value.draftIds),
  };
  return checked as OfflineSnapshot;
}

/** False when live data came first. */
export function applyOfflineSnapshot(snapshot: OfflineSnapshot): boolean {
  if (storeLoaded.peek()) return false;
  batch(() => {
    session.value = session.peek() ?? snapshot.session;
    settingsValue.value = snapshot.settings;
    systemInfo.value = snapshot.systemInfo;
    replaceChats(snapshot.conversations);
    for (const { id, last } of snapshot.conversations) if (last) seedLines(id, [last]);
    agentList.value = snapshot.agents;
    peopleList.value = snapshot.people;
    replaceTasks(snapshot.tasks);
    accountList.value = snapshot.accounts;
    appointmentMonths.value = snapshot.appointments;
    applyServerDrafts(snapshot);
    offlineSince.value = snapshot.at;
    storeLoaded.value = true;
  });
  return true;
}

function lastStoredLine(chatId: string): Line | undefined {
  return linesOf(chatId).findLast((line) => isSettled(line) && showsInPreview(line));
}
