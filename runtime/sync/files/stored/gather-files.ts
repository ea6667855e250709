import { attempt } from '../../../../common/attempt.ts';
import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { batchesOf } from '../../../../common/batches.ts';
import { clamp } from '../../../../common/clamp.ts';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import { asObject } from '../../../../common/json.ts';
import type { Device } from '../../../../common/records/device.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { freeDiskBytes } from '../../../storage/free-disk-bytes.ts';
import { type FetchStoredFileNeeds, fetchStoredFile } from '../../fetch-stored-file.ts';
import { Soon } from '../mirror/soon.ts';
import { askForPiece } from '../pieces/ask-together.ts';
import { keepLibrariesOfRemoved, noteLibraryOf } from './library-there.ts';

type Needs = FetchStoredFileNeeds & Pick<Services, 'bus' | 'kv'>;

/** What other PCs have comes here by itself only as far as so much of the disk stays free. */
export const spareBytes = 5 * 1024 * mebibyte;
const namedMs = secondMs;
const askedAtOnce = 1000;
const fetchedInARow = 50;

/**
 * Brings the stored files of the person's other PCs here, so that none is lost with one of them: one at a time, the newest
 * first. A member's PC gets the company's files with their lines alone.
 */
export class FileGatherer {
  /** When each PC was asked what it has, since it linked. */
  readonly #asked = new Map<string, number>();
  readonly #named: Soon<string>;
  #running?: Promise<void>;
  #again = false;
  #isStopped = false;
  #timer: unknown;

  constructor(
    private readonly services: Needs,
    private readonly timers: Timers = unrefTimers,
    private readonly freeBytes = freeDiskBytes,
  ) {
    this.#named = new Soon(namedMs, (ids) => this.#heardOf(ids), timers);
  }

  start(): () => void {
    const { sync, bus, log } = this.services;
    const keep = () => guarded(log, "a removed PC's library not kept", () => keepLibrariesOfRemoved(this.services));
    keep();
    this.#goOnLater();
    const stops = [
      sync.links.join({ told: () => this.#wake(), offline: (id) => void this.#asked.delete(id) }),
      bus.on('device.upserted', ({ status }) => void (status === 'revoked' && keep())),
    ];
    return () => {
      this.#isStopped = true;
      this.#named.stop();
      this.timers.clear(this.#timer);
      for (const stop of stops) stop();
    };
  }

  /** A record here names these files. */
  named(ids: readonly string[]): void {
    if (!this.#isStopped) this.#named.add(this.services.sync.elsewhere.named(ids));
  }

  /** Asks that PC anew which files it has that are not here. */
  async ask(pcId: string, ids?: readonly string[]): Promise<void> {
    const { log, sync } = this.services;
    const { elsewhere } = sync;
    if (!ids) {
      await elsewhere.lookThrough();
      // An older version of the app cannot tell.
      await noteLibraryOf(this.services, pcId).catch((error: unknown) =>
        log.info('library of another PC not read', { error: errorText(error) }),
      );
    }
    for (const batch of batchesOf(ids ?? elsewhere.all(), askedAtOnce))
      elsewhere.answered(pcId, batch, await heldThere(this.services, pcId, batch));
  }

  /** Whether each of the person's PCs that is linked has said what was added to its library, as far as its version can. */
  async hearLibraries(): Promise<boolean> {
    const { pcs, devices, log } = this.services;
    const there = pcs.isMembers() ? [] : pcs.own(({ id }) => devices.isOnline(id));
    const hasSaid = async ({ id }: Pick<Device, 'id'>) => {
      try {
        await noteLibraryOf(this.services, id);
        return true;
      } catch (error) {
        log.info('library of another PC not read', { error: errorText(error) });
        return isUnknownThere(error);
      }
    };
    return (await Promise.all(there.map(hasSaid))).every(Boolean);
  }

  async idle(): Promise<void> {
    while (this.#running) await this.#running;
  }

  async #heardOf(ids: readonly string[]): Promise<void> {
    const { pcs, devices } = this.services;
    for (const { id } of pcs.own((pc) => devices.isOnline(pc.id))) await this.#askOne(id, ids);
    this.#wake();
  }

  #wake(): void {
    if (this.#isStopped) return;
    this.#again = true;
    this.#running ??= guardedAsync(this.services.log, 'files of other PCs not fetched', () => this.#work()).finally(
      () => {
        this.#running = undefined;
        if (this.#again) this.#wake();
      },
    );
  }

  async #work(): Promise<void> {
    const { pcs, devices, clock, sync } = this.services;
    while (this.#again && !this.#isStopped) {
      this.#again = false;
      if (pcs.isMembers()) return;
      const there = pcs.own(({ id }) => devices.isOnline(id)).map(({ id }) => id);
      for (const id of there) {
        const isKnown = Math.abs(clock.now() - (this.#asked.get(id) ?? 0)) < hourMs;
        if (isKnown || !sync.links.hasHeard(id)) continue;
        this.#asked.set(id, clock.now());
        await this.#askOne(id);
      }
      const due = sync.elsewhere.due(there, fetchedInARow);
      for (const id of due) {
        if (this.#isStopped) return;
        await this.#fetch(id);
      }
      if (due.length > 0) this.#again = true;
      else this.#goOnLater(sync.elsewhere.nextAt(there));
    }
  }

  #goOnLater(at = Number.POSITIVE_INFINITY): void {
    this.timers.clear(this.#timer);
    this.#timer = this.timers.set(() => this.#wake(), clamp(at - this.services.clock.now(), secondMs, hourMs));
  }

  async #askOne(id: string, ids?: readonly string[]): Promise<void> {
    const { log } = this.services;
    await guardedAsync(log, 'a PC did not say which files it has', () => this.ask(id, ids), { deviceId: id });
  }

  async #fetch(id: string): Promise<void> {
    const { files, paths, sync } = this.services;
    const free = attempt(() => this.freeBytes(paths.blobs)) ?? Number.POSITIVE_INFINITY;
    if (free - (files.get(id)?.size ?? 0) < spareBytes) return sync.elsewhere.postpone(id, () => hourMs);
    const isHere = await fetchStoredFile(this.services, id, 'nobody').catch(() => false);
    if (isHere) sync.elsewhere.forget(id);
    else sync.elsewhere.postpone(id, (tries) => backoffDelay(tries, backoffTable.work));
  }
}

/** Nothing from an older version of the app, which does not know the question. */
async function heldThere(
  { devices }: Pick<Services, 'devices'>,
  pcId: string,
  ids: string[],
): Promise<Set<string> | undefined> {
  try {
    const { data } = asObject(await askForPiece(devices, pcId, { op: 'held', ids, offset: 0 }));
    const marks = String(data);
    return new Set(ids.filter((_, at) => marks[at] === '1'));
  } catch (error) {
    if (isUnknownThere(error)) return undefined;
    throw error;
  }
}

function isUnknownThere(error: unknown): boolean {
  return error instanceof OstrelError && error.code === 'bad_request';
}
