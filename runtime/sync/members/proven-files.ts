import { randomInt } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { jsonList, jsonObject, toJson } from '../../../common/columns.ts';
import { isFileId } from '../../../common/ids.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { decideMime } from '../../media/facts/file-types.ts';
import { readChunk } from '../../media/store/file-pieces.ts';
import { FileRepo } from '../../media/store/file-repo.ts';
import type { Services } from '../../services.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import { recordColleagueUpload } from '../../visibility/colleague-uploads.ts';
import { pullFile, tooLongIn } from '../files/pieces/pull-file.ts';
import { NotHereYet } from '../kinds/sync-kind.ts';
import { PartTimes } from '../parts/part-times.ts';
import { RowParts } from '../parts/row-parts.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { lineHolder, type PcAcross } from './line-holder.ts';

/**
 * A member's line has a file attached that the company has too, where that member may not see it. They may have the same
 * file, or only its number. Or their to-do was done with a file that is still on their PC.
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
  services: Pick<Services, 'clock' | 'log' | 'paths' | 'db' | 'kv' | 'numbers' | 'sync' | 'files' | 'devices'>,
  { fileId }: FileUnproven,
  { wire, from, personId }: { wire: SyncUnitWire; from: SyncPeer; personId: string },
): void {
  const { clock, db, devices, files, kv, log, sync } = services;
  const key = `${from.id}/${wire.id}/${fileId}`;
  if (asking.has(key)) return;
  asking.add(key);
  const { epoch } = sync.records;
  const lineKey = `${from.id}/${wire.id}`;
  const isWaitOver = () => clock.now() - (kv.get<number>(askedNamespace, lineKey) ?? clock.now()) >= fairWaitMs;
  const prove = async () => {
    const known = files.get(fileId);
    if (!known && wire.k !== 'tasks') return;
    kv.deleteOlder(askedNamespace, clock.now() - rememberedMs);
    kv.insert(askedNamespace, lineKey, clock.now(), clock.now());
    const compare = async () => {
      if (!known) return fetchFrom(services, { id: from.id, personId }, fileId, nameIn(wire, fileId));
      return (
        colleagueMaySeeFile(db, personId, fileId) || hasFile(services, { id: from.id, personId }, fileId, known.size)
      );
    };
    const isProven = await guardedAsync(log, "a member's file not compared", compare, { fileId });
    // In numbers of before, the line would name other records.
    if (sync.records.epoch !== epoch) return;
    if (!isProven && !(devices.isOnline(from.id) && isWaitOver())) return;
    const file = files.get(fileId);
    if (isProven && file)
      recordColleagueUpload(db, personId, '', { ...file, name: nameIn(wire, fileId), createdAt: clock.now() });
    if (!isProven && wire.k === 'tasks') standBy(services, wire);
    await sync.records.apply({ units: [isProven ? wire : withoutFile(wire, fileId)] }, from);
  };
  const turn = turns.get(from.id) ?? new SerialQueue();
  turns.set(from.id, turn);
  const ask = () => guardedAsync(log, "a member's line not taken", prove, { fileId });
  void turn.run(ask).finally(() => asking.delete(key));
}

/** Any piece will do that cannot be guessed. */
async function hasFile(
  services: Pick<Services, 'clock' | 'paths' | 'files' | 'devices'>,
  pc: PcAcross,
  id: string,
  size: number,
): Promise<boolean> {
  const offset = size > mebibyte ? randomInt(size - mebibyte) : 0;
  const ours = await readChunk(await services.files.local(id), offset);
  const theirs = asObject(await lineHolder(services, pc, id).get(offset));
  return ours !== undefined && ours.data.length > 0 && theirs.data === ours.data && theirs.size === ours.size;
}

/** A long one comes once somebody opens it: until then there is only its record. */
async function fetchFrom(
  services: Pick<Services, 'clock' | 'paths' | 'db' | 'files' | 'devices'>,
  pc: PcAcross,
  id: string,
  name: string,
): Promise<boolean> {
  const { db, clock, files, paths } = services;
  const part = join(paths.blobs, 'tmp', `${id}.part`);
  try {
    await pullFile(part, { sha: id }, [lineHolder(services, pc, id)]);
  } catch (error) {
    const size = tooLongIn(error)?.size;
    if (size === undefined) throw error;
    new FileRepo(db).insert({ id, name, mime: decideMime(Buffer.alloc(0), name), size, createdAt: clock.now() });
    return true;
  }
  await files.putPath(part, undefined, name);
  await rm(part, { force: true });
  return true;
}

/** Nobody has done a to-do whose file is missing: as it stands here, it is later than what the member's PC says. */
function standBy(services: Pick<Services, 'clock' | 'db' | 'numbers'>, { id, at }: SyncUnitWire): void {
  const times = new PartTimes(services, 'tasks');
  const status = RowParts.of('tasks')?.nameOf('status') ?? 'status';
  times.note(id, { ...times.of(id, at), [status]: at + 1 });
}

/** The files with which a to-do was done. */
export function filesOfResult(state: JsonObject): { id: string; name: string }[] {
  return asObjects(jsonObject<JsonObject>(state.result)?.evidence).flatMap(({ kind, ref, label }) =>
    kind === 'file' && isFileId(ref) ? [{ id: ref, name: asText(label) }] : [],
  );
}

/** A line that was nothing but the file says so, or nobody would hear of it. */
function withoutFile(wire: SyncUnitWire, fileId: string): SyncUnitWire {
  if (wire.k === 'tasks') return { ...wire, s: { ...wire.s, status: undefined, result: undefined } };
  const left = jsonList(wire.s?.attachments).filter((entry) => asObject(entry).fileId !== fileId);
  const isEmpty = left.length === 0 && !asText(wire.s?.body).trim();
  const s: JsonObject = { ...wire.s, attachments: toJson(left) };
  return { ...wire, s: isEmpty ? { ...s, body: `${nameIn(wire, fileId)} (this file did not arrive)` } : s };
}

/** As the member calls it: what others call it here is not for them. */
function nameIn({ s }: SyncUnitWire, fileId: string): string {
  const attached = jsonList(s?.attachments).map(asObject);
  const handedIn = s && filesOfResult(s).find(({ id }) => id === fileId);
  return (handedIn?.name ?? asText(attached.find((entry) => entry.fileId === fileId)?.name)).slice(0, 200) || 'file';
}
