import { signal } from '@preact/signals';
import { asObject, type JsonObject } from '../../../../common/json.ts';
import { dayMs, hourMs } from '../../../../common/time/durations.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { type LocalKey, readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';
import { isGoingOn } from './chat-groups.ts';
import { busyChats } from './listed-chats.ts';

const openKey = 'ot.chatTreeOpen';
const recentKey = 'ot.chatTreeRecent';
const recentMs = 3 * dayMs;

const chatTreeOpen = signal(readMap(openKey));
/** When each sub-chat was last opened. */
const chatTreeRecent = readMap(recentKey);
/** A child that showed under its closed parent stays in view after it has been read. */
const shownTreeChildren = new Set<string>();

export function isTreeOpen(parentId: string): boolean {
  return chatTreeOpen.value[parentId] === true;
}

export function setTreeOpen(parentId: string, open: boolean, children: readonly Chat[]): void {
  for (const { id } of children) {
    shownTreeChildren.delete(id);
    if (!open) delete chatTreeRecent[id];
  }
  saveRecent();
  chatTreeOpen.value = { ...chatTreeOpen.value, [parentId]: open };
  writeLocal(openKey, JSON.stringify(chatTreeOpen.value));
}

export function childrenShownWhileClosed(children: readonly Chat[], activeId: string | null): Chat[] {
  for (const child of children) {
    const { id } = child;
    if (isGoingOn(child, busyChats.value.has(id)) || id === activeId || openedWithin(id, recentMs))
      shownTreeChildren.add(id);
  }
  return children.filter(({ id }) => shownTreeChildren.has(id));
}

export function touchTreeChild(chatId: string): void {
  if (openedWithin(chatId, hourMs)) return;
  chatTreeRecent[chatId] = Date.now();
  saveRecent();
}

function openedWithin(chatId: string, ms: number): boolean {
  return Date.now() - Number(chatTreeRecent[chatId]) < ms;
}

function saveRecent(): void {
  const recent = Object.entries(chatTreeRecent).filter(([id]) => openedWithin(id, recentMs));
  writeLocal(recentKey, JSON.stringify(Object.fromEntries(recent)));
}

function readMap(key: LocalKey): JsonObject {
  const stored = readLocalJson(key);
  return asObject(stored);
}
