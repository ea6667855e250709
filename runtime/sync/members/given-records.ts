import { asObjects, type JsonObject } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import { givenToDevice, keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { withRoomOfCompany } from './company-room.ts';

interface Given {
  v: string;
  /** When the record was that. Not in older notes. */
  at?: number;
  /** It was taken from the device again. */
  gone?: true;
  /** Of a task. */
  status?: unknown;
}

const kinds = ['conversations', 'agents', 'tasks', 'accounts'];

/**
 * Which of the company's chats, agents, tasks and plans each device of a member has: what its person may no longer read is taken
 * from it. Lines stay with who has read them.
 */
export class GivenRecords {
  constructor(private readonly services: Pick<Services, 'kv' | 'clock'>) {}

  get({ device }: SyncPeer, { k, id }: Pick<SyncUnitWire, 'k' | 'id'>): Given | undefined {
    return this.services.kv.get<Given>(keptByDevice.given, `${device}/${k}/${id}`);
  }

  /** By id. */
  list({ device }: SyncPeer, kind: string): Map<string, Given> {
    const prefix = `${device}/${kind}/`;
    const entries = this.services.kv.list<Given>(keptByDevice.given, prefix);
    return new Map(entries.flatMap(({ key, value }) => (value ? [[key.slice(prefix.length), value]] : [])));
  }

  /**
   * In the form in which it went out. A device takes each version once, so one that went out again, after its person's rights
   * had changed, is there as it was the first time.
   */
  note(peer: SyncPeer, wire: SyncUnitWire): void {
    if (!kinds.includes(wire.k)) return;
    const { kv, clock } = this.services;
    const { k, id, v, at, s } = withRoomOfCompany(wire) ?? wire;
    if (this.get(peer, { k, id })?.v === v) return;
    const given: Given = !s || isFarewell(s) ? { v, at, gone: true } : { v, at, status: s.status };
    kv.set(keptByDevice.given, `${peer.device}/${k}/${id}`, given, clock.now());
  }
}

/** What is remembered of a device that was removed. */
export function forgetDevice({ kv }: Pick<Services, 'kv'>, device: number): void {
  for (const ns of givenToDevice) kv.deletePrefix(ns, `${device}/`);
}

/** All that a member learns of a chat that they have left: that they did. Their own PC keeps what they have read. */
export function farewell({ id, created_at, updated_at }: JsonObject, own: JsonObject): JsonObject {
  return { id, title: '', created_by: '', created_at, updated_at, members: [own] };
}

export function isFarewell({ title, members }: JsonObject): boolean {
  const [own, other] = asObjects(members);
  return title === '' && own !== undefined && !other && own.left_at !== null;
}
