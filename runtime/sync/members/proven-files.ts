import { randomInt } from 'node:crypto';
import { jsonList, toJson } from '../../../common/columns.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { readChunk } from '../../media/store/file-pieces.ts';
import type { Services } from '../../services.ts';
import { personMaySeeFile } from '../../visibility/person-files.ts';
import { recordPersonUpload } from '../../visibility/person-uploads.ts';
import { NotHereYet } from '../kinds/sync-kind.ts';
import type { SyncPeer } from '../sync-peer.ts';

/**
 * A member's line has a file attached that the company has too, where that member may not see it. They may have the same
 * file, or only its number.
 */
export class FileUnproven extends NotHereYet {
  constructor(readonly fileId: string) {
    super('whether they have its file is being asked', 'files', fileId);
  }
}

/** By line: since when its files are asked for. */
const askedNamespace = 'lines.unproven';
/** Over before its PC sends the line for the last time over one link. */
const fairWaitMs = 2 * minuteMs;
const rememberedMs = 30 * dayMs;

const asking = new Set<string>();
/** By PC: it could name one file in thousands of lines, and a piece of each would be held here until it answers. */
const turns = new Map<string, SerialQueue>();

/**
 * Takes the line once their PC has shown a piece of the file. Until then it counts as not here, and comes again; after a
 * while it is taken without the file, which that PC may have lost, or be too old to show.
 */
export function takeOnceProven(
  services: Services,
  { fileId }: FileUnproven,
  { wire, from, person }: { wire: SyncUnitWire; from: SyncPeer; person: string },
): void {
  const { clock, db, devices, files, kv, log, sync } = services;
  const key = `${from.id}/${wire.id}/${fileId}`;
  if (asking.has(key)) return;
  asking.add(key);
  const { epoch } = sync.records;
  const lineKey = `${from.id}/${wire.id}`;
  const isWaitOver = () => clock.now() - (kv.get<number>(askedNamespace, lineKey) ?? clock.now()) >= fairWaitMs;
  const prove = async () => {
    const file = files.get(fileId);
    if (!file) return;
    kv.deleteOlder(askedNamespace, clock.now() - rememberedMs);
    kv.insert(askedNamespace, lineKey, clock.now(), clock.now());
    const compare = () => personMaySeeFile(db, person, fileId) || hasFile(services, from.id, fileId, file.size);
    const isProven = await guardedAsync(log, "a member's file not compared", compare, { fileId });
    // In numbers of before, the line would name other records.
    if (sync.records.epoch !== epoch) return;
    if (!isProven && !(devices.isOnline(from.id) && isWaitOver())) return;
    if (isProven) recordPersonUpload(db, person, '', { ...file, name: nameIn(wire, fileId), createdAt: clock.now() });
    await sync.records.apply({ units: [isProven ? wire : withoutFile(wire, fileId)] }, from);
  };
  const turn = turns.get(from.id) ?? new SerialQueue();
  turns.set(from.id, turn);
  const ask = () => guardedAsync(log, "a member's line not taken", prove, { fileId });
  void turn.run(ask).finally(() => asking.delete(key));
}

/** Any piece will do that cannot be guessed. */
async function hasFile({ files, devices }: Services, pcId: string, id: string, size: number): Promise<boolean> {
  const offset = size > mebibyte ? randomInt(size - mebibyte) : 0;
  const ours = await readChunk(await files.local(id), offset);
  const theirs = asObject(await devices.call(pcId, 'files.ofLine', { id, offset }, { timeoutMs: minuteMs }));
  return ours !== undefined && ours.data.length > 0 && theirs.data === ours.data && theirs.size === ours.size;
}

/** A line that was nothing but the file says so, or nobody would hear of it. */
function withoutFile(wire: SyncUnitWire, fileId: string): SyncUnitWire {
  const left = jsonList(wire.s?.attachments).filter((entry) => asObject(entry).fileId !== fileId);
  const isEmpty = left.length === 0 && !asText(wire.s?.body).trim();
  const s: JsonObject = { ...wire.s, attachments: toJson(left) };
  return { ...wire, s: isEmpty ? { ...s, body: `${nameIn(wire, fileId)} (this file did not arrive)` } : s };
}

/** As the member calls it: what others call it here is not for them. */
function nameIn({ s }: SyncUnitWire, fileId: string): string {
  const attached = jsonList(s?.attachments).map(asObject);
  return asText(attached.find((entry) => entry.fileId === fileId)?.name).slice(0, 200) || 'file';
}
