import { randomInt } from 'node:crypto';
import { jsonList } from '../../../common/columns.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { readChunk } from '../../media/store/file-pieces.ts';
import type { Services } from '../../services.ts';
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

const asking = new Set<string>();

/** Takes the line once their PC has shown a piece of the file. Until then it counts as not here, and comes again. */
export function takeOnceProven(
  services: Services,
  { fileId }: FileUnproven,
  { wire, from, person }: { wire: SyncUnitWire; from: SyncPeer; person: string },
): void {
  const { db, files, log, sync } = services;
  const key = `${from.id}/${wire.id}/${fileId}`;
  if (asking.has(key)) return;
  asking.add(key);
  const { epoch } = sync.records;
  const prove = async () => {
    const file = files.get(fileId);
    if (!file || !(await hasFile(services, from.id, fileId, file.size))) return;
    // In numbers of before, the line would name other records.
    if (sync.records.epoch !== epoch) return;
    recordPersonUpload(db, person, '', { ...file, name: nameIn(wire, fileId), createdAt: services.clock.now() });
    await sync.records.apply({ units: [wire] }, from);
  };
  void guardedAsync(log, "a member's file not compared", prove, { fileId }).finally(() => asking.delete(key));
}

/** Any piece will do that cannot be guessed. */
async function hasFile({ files, devices }: Services, pcId: string, id: string, size: number): Promise<boolean> {
  const offset = size > mebibyte ? randomInt(size - mebibyte) : 0;
  const ours = await readChunk(await files.local(id), offset);
  const theirs = asObject(await devices.call(pcId, 'files.ofLine', { id, offset }, { timeoutMs: minuteMs }));
  return ours !== undefined && ours.data.length > 0 && theirs.data === ours.data && theirs.size === ours.size;
}

/** As the member calls it: what others call it here is not for them. */
function nameIn({ s }: SyncUnitWire, fileId: string): string {
  const attached = jsonList(s?.attachments).map(asObject);
  return asText(attached.find((entry) => entry.fileId === fileId)?.name).slice(0, 200) || 'file';
}
