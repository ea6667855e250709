import { effect, untracked } from '@preact/signals';
import { pageVisible } from '../../foundation/layout.ts';
import { forgetPerson } from '../../foundation/link/enter-company.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { pageSize } from '../lines/chat-lines.ts';
import { isSettled } from '../lines/line.ts';
import { keptLines, onLinesChanged } from '../lines/lines-store.ts';
import { liveDataShown, systemInfo } from '../load/store-state.ts';
import { buildOfflineSnapshot } from './offline-snapshot.ts';
import type { CachedLines } from './offline-store.ts';
import { offlineStore } from './offline-store.ts';

const linesWriteDelayMs = 1000;

/**
 * Writes the snapshot when live data has arrived, when the link drops and when the page goes out of sight; a chat's
 * lines a second after they changed, unless a replica holds them. A page that shows a snapshot never writes it back.
 */
export function keepOfflineSnapshot(keepsLines = true): void {
  /** The store may be newer than the snapshot. A tab whose link is long gone must not overwrite another's. */
  let due = false;
  const changedChats = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isRevoked = () => rpc.refused.peek() === 4403;

  const write = (withSnapshot: boolean) => {
    clearTimeout(timer);
    timer = undefined;
    const chats = [...changedChats].flatMap(cachedLines);
    changedChats.clear();
    if (isRevoked()) return;
    const snapshot = withSnapshot && due && liveDataShown.peek() ? buildOfflineSnapshot(Date.now()) : undefined;
    if (snapshot) due = rpc.isOpen;
    if (snapshot || chats.length > 0) offlineStore.write(chats, snapshot).catch(() => snapshot && (due = true));
  };
  const writeAll = () => write(true);

  effect(() => {
    const live = rpc.isOpen && liveDataShown.value;
    due ||= live;
    // Every load brings it anew.
    void systemInfo.value;
    untracked(writeAll);
  });
  onLinesChanged((chatId) => {
    if (!keepsLines) return;
    changedChats.add(chatId);
    timer ??= setTimeout(() => write(false), linesWriteDelayMs);
  });
  rpc.refused.subscribe(() => void (isRevoked() && forgetPerson()));
  pageVisible.subscribe((visible) => visible || writeAll());
  // A page that goes may not end its last writes. What is unsent was written ahead, so this comes first.
  addEventListener('pagehide', writeAll, { capture: true });
}

/** Nothing for a chat whose lines are all still being sent: its old record stays. */
function cachedLines(chatId: string): CachedLines[] {
  const lines = keptLines(chatId);
  const list = lines.filter(isSettled).slice(-pageSize);
  return lines.length > 0 && list.length === 0 ? [] : [{ chatId, at: Date.now(), list }];
}
