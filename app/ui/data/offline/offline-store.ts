import { asNumber, asObject } from '../../../../common/json.ts';
import { idbKv, kvEntries, kvSetAll } from '../../foundation/storage/idb-kv.ts';
import type { Line } from '../lines/line.ts';
import type { OfflineSnapshot } from './offline-snapshot.ts';
import { offlineVersion, parseOfflineSnapshot } from './offline-snapshot.ts';

const appKey = 'offline';
/** What the page with the company's devices keeps for itself. */
export const keptDevicesKey = 'devices';
const chatPrefix = 'chat-lines:';

export interface CachedLines {
  chatId: string;
  at: number;
  list: Line[];
}

export const offlineStore = {
  readApp: async () => parseOfflineSnapshot(await idbKv?.get(appKey)),
  /** A chat without lines loses its record. */
  write: (chats: readonly CachedLines[], snapshot?: OfflineSnapshot) =>
    kvSetAll([...(snapshot ? [[appKey, snapshot] as const] : []), ...chats.map(chatRecord)]),

  /** The one written last stands first. A record that does not read back has no lines. */
  async readChats(): Promise<CachedLines[]> {
    const chats = (await kvEntries(chatPrefix)).map(([key, value]) => {
      const { v, at, list } = asObject(value);
      const lines: unknown[] = v === offlineVersion && Array.isArray(list) ? list : [];
      return { chatId: key.slice(chatPrefix.length), at: asNumber(at) ?? 0, list: lines.filter(isStoredLine) };
    });
    return chats.sort((a, b) => b.at - a.at);
  },
};

function chatRecord({ chatId, at, list }: CachedLines): [string, unknown] {
  return [chatPrefix + chatId, list.length > 0 ? { v: offlineVersion, at, list } : undefined];
}

function isStoredLine(value: unknown): value is Line {
  const { id, conversationId, seq, createdAt, state } = asObject(value);
  const hasIds = typeof id === 'string' && typeof conversationId === 'string';
  return hasIds && typeof seq === 'number' && typeof createdAt === 'number' && state !== 'sending';
}
