import { memoryLog } from '../../../tests/support/memory-log.ts';
import { DeletedPlaces } from '../../org/chats/lines/deleted-places.ts';
import { MessageStore } from '../../org/chats/stores/message-store.ts';
import type { Services } from '../../services.ts';
import { ConversationStore } from '../../storage/chats/conversation-store.ts';
import type { Database } from '../../storage/database.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { ownNumbers } from '../../storage/numbers/device-numbers.ts';
import type { RecordKind } from '../kinds/sync-kind.ts';
import { tableKinds } from '../kinds/tables/table-kinds.ts';

/** Whatever it is asked for or called with, nothing happens. */
export const nobody: object = new Proxy(() => undefined, {
  get: (_, name) => (name === 'then' || typeof name === 'symbol' ? undefined : nobody),
  apply: () => undefined,
});

function elseNobody(here: object): object {
  return new Proxy(here, { get: (known, name) => Reflect.get(known, name) ?? nobody });
}

/** The runtime's own kinds of records on a database without a runtime: nobody listens, and no agent works. */
export function realKinds(db: Database, now: () => number): RecordKind[] {
  const clock = { now };
  const devices = new DeviceStore(db, clock);
  const chats = {
    conversationStore: new ConversationStore(db),
    messageStore: new MessageStore(db),
    deletedPlaces: new DeletedPlaces(),
    emitConversation() {},
    draft: () => undefined,
    summaries: () => [],
    message: () => undefined,
  };
  const here = {
    db,
    clock,
    chats,
    kv: new KvStore(db),
    log: memoryLog(),
    numbers: elseNobody({ self: () => ownNumbers(db) }),
    paths: { data: '/nowhere', temp: '/nowhere' },
    pcs: { store: devices, self: () => devices.self(), ownerRunsHere: () => false },
  };
  const services = elseNobody({ ...here, agents: elseNobody({ list: () => [] }) });
  const played = ['spaces', 'conversations', 'agents', 'tasks', 'messages', 'chat_notes', 'reads'];
  return tableKinds(services as unknown as Services).filter(({ name }) => played.includes(name));
}
