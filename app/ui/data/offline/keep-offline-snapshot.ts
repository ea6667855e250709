import { effect, untracked } from '@preact/signals';
import { rpc } from '../../foundation/link/rpc.ts';
import { pageVisible } from '../../foundation/platform.ts';
import { pageSize } from '../lines/chat-lines.ts';
import { isSettled } from '../lines/line.ts';
import { keptLines, onLinesChanged } from '../lines/lines-store.ts';
import { liveDataShown, systemInfo } from '../load/store-state.ts';
import { buildOfflineSnapshot } from './offline-snapshot.ts';
import { offlineStore } from './offline-store.ts';

const linesWriteDelayMs = 1000;

/**
 * Writes the snapshot when live data has arrived, when the link drops and when the page goes out of sight; a chat's
 * lines a second after they changed. A page that shows a snapshot never writes it back.
 */
export function keepOfflineSnapshot(): void {
  /** The store may be newer than the snapshot. A tab whose link is long gone must not overwrite another's. */
  let due = false;
  const changedChats = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isRevoked = () => rpc.refused.peek() === 4403;

  const writeApp = () => {
    if (!due || !liveDataShown.peek() || isRevoked()) return;
    due = rpc.isOpen;
    offlineStore.writeApp(buildOfflineSnapshot(Date.now())).catch(() => (due = true));
  };
  const writeChats = () => {
    clearTimeout(timer);
    timer = undefined;
    if (!isRevoked()) for (const chatId of changedChats) writeChat(chatId).catch(() => {});
    changedChats.clear();
  };
  const writeAll = () => {
    writeApp();
    writeChats();
  };

  effect(() => {
    const live = rpc.isOpen && liveDataShown.value;
    due ||= live;
    // The PC's name arrives a moment after the rest.
    void systemInfo.value;
    untracked(writeApp);
  });
  onLinesChanged((chatId) => {
    changedChats.add(chatId);
    timer ??= setTimeout(writeChats, linesWriteDelayMs);
  });
  rpc.refused.subscribe(() => isRevoked() && offlineStore.forget().catch(() => {}));
  rpc.status.subscribe((status) => status === 'closed' && writeChats());
  pageVisible.subscribe((visible) => visible || writeAll());
  addEventListener('pagehide', writeAll);
}

async function writeChat(chatId: string): Promise<unknown> {
  const lines = keptLines(chatId);
  if (lines.length === 0) return offlineStore.removeChat(chatId);
  const list = lines.filter(isSettled).slice(-pageSize);
  return list.length > 0 && offlineStore.writeChat({ chatId, at: Date.now(), list });
}
