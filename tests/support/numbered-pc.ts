import { join } from 'node:path';
import type { Device } from '../../common/records/device.ts';
import { toBase64Url } from '../../machine/encodings.ts';
import { ensureUserNumber } from '../../runtime/numbers/ensure-user-number.ts';
import { newRecordId } from '../../runtime/numbers/new-record-id.ts';
import { Numbers } from '../../runtime/numbers/numbers.ts';
import { DeviceStore } from '../../runtime/storage/devices/device-store.ts';
import { EventBus } from '../../runtime/storage/event-bus.ts';
import { databaseAt } from './database-at.ts';
import { insertRows } from './insert-rows.ts';
import { ManualClock } from './manual-clock.ts';
import { memoryLog } from './memory-log.ts';
import { tempFolder } from './temp-folder.ts';

/** A PC whose name is also its id and its key. */
export function testDevice(name: string, fields: Partial<Device> = {}): Device {
  const keys = { fingerprint: name, publicKey: toBase64Url(Buffer.from(name)) };
  return {
    id: name,
    name,
    kind: 'pc',
    role: 'home',
    ...keys,
    addresses: [],
    caps: {},
    status: 'offline',
    self: false,
    ...fields,
  };
}

/** The numbers of a company by themselves, on a PC that was set up at `since`. */
export function numberedPc(name: string, since = 0, db = databaseAt(), workerFile?: string) {
  const clock = new ManualClock(since);
  const devices = new DeviceStore(db, clock);
  devices.upsert(testDevice(name, { self: true }));

  const data = tempFolder();
  const paths = { data, workspace: join(data, 'workspace') };
  const [log, bus] = [memoryLog(), new EventBus()];
  const announced: string[] = [];
  bus.on('numbers.changed', ({ list, n }) => announced.push(`${list} ${n}`));
  const betweenTurns = async <T>(step: () => T | Promise<T>) => step();
  const ownerName = () => `Owner of ${name}`;
  const numbers = new Numbers({ db, clock, log, bus, paths, ownerName, stampIds: true, betweenTurns, workerFile });

  const hire = (agentName: string, at: number, creator = 'human') => {
    const id = newRecordId(db, 'ag', at, creator);
    insertRows(db, 'agents', { id, name: agentName, created_by: creator, created_at: at });
    ensureUserNumber(db, id, 'ai', at);
    return id;
  };
  return { db, paths, log, announced, devices, numbers, hire };
}

export type NumberedPc = ReturnType<typeof numberedPc>;
