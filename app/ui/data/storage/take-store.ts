import { newId } from '../../../../common/ids.ts';
import { asNumber, asObject, asText } from '../../../../common/json.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { secondMs, weekMs } from '../../../../common/time/durations.ts';
import { holdLock } from '../../foundation/storage/hold-lock.ts';
import { idbKv, kvEntries, kvHolds, kvRemoveAll, kvSetAll } from '../../foundation/storage/idb-kv.ts';
import { hasPlaceEnded } from './take-places.ts';
import { unstoredTakes } from './unstored-takes.ts';

// Recordings that the person makes and has not sent yet. Their parts are stored while they are made, so that a page
// that ends in the middle loses the last moment only. Whoever has one under their hands holds its lock: no other
// widget or tab then offers it. A browser that stores nothing still records: its takes live as long as their page.

const maxTakeBytes = 500 * mebibyte;
/** A widget that has just been closed may still be storing the end of its recording. */
const longestWaitMs = 10 * secondMs;

const headsOf = (draftKey: string) => `take:${draftKey}:`;
const partsOf = (id: string) => `take-part:${id}:`;
const partKey = (id: string, index: number) => partsOf(id) + String(index).padStart(6, '0');

export class KeptTake {
  seconds = 0;
  #parts: Blob[] = [];
  /** So many parts are in the store. */
  #stored = 0;
  #dropped = false;
  #lock: Promise<(() => void) | undefined>;
  readonly #writes = new SerialQueue();

  private constructor(
    private draftKey: string | undefined,
    readonly mime: string,
    private readonly id = newId('rec'),
    private readonly at = Date.now(),
    signal?: AbortSignal,
  ) {
    this.#lock = holdLock(`take:${id}`, signal);
  }

  /** Without a draft key it is not stored. */
  static begin(draftKey: string | undefined, mime: string): KeptTake {
    return new KeptTake(draftKey, mime);
  }

  /** The newest one under this key that nobody holds. */
  static async find(draftKey: string): Promise<KeptTake | undefined> {
    const unstored = [...unstoredTakes].findLast((take) => take.draftKey === draftKey);
    if (unstored) {
      unstoredTakes.delete(unstored);
      return unstored;
    }
    void dropEnded().catch(() => {});
    const signal = AbortSignal.timeout(longestWaitMs);
    const heads = await kvEntries(headsOf(draftKey)).catch(() => []);
    for (const [key, head] of heads.reverse()) {
      const { id, mime, seconds, at } = asObject(head);
      if (key !== headsOf(draftKey) + id) continue;
      const take = new KeptTake(draftKey, asText(mime), asText(id), asNumber(at), signal);
      take.seconds = asNumber(seconds) ?? 0;
      // Whoever held it may have added to it, or sent it.
      const parts = (await take.#lock) ? await kvEntries(partsOf(take.id)).catch(() => []) : [];
      take.#parts = parts.flatMap(([, part]) => (part instanceof Blob ? [part] : []));
      take.#stored = take.#parts.length;
      if (take.#stored > 0) return take;
      take.#letGo();
    }
    return undefined;
  }

  /** Whoever has it under their hands. */
  static async isThere(draftKey: string): Promise<boolean> {
    const isUnstored = [...unstoredTakes].some((take) => take.draftKey === draftKey);
    return isUnstored || (await kvHolds(headsOf(draftKey)))[0] === true;
  }

  static async dropAll(draftKey: string): Promise<void> {
    for (const take of unstoredTakes) if (take.draftKey === draftKey) unstoredTakes.delete(take);
    for (const entry of await kvEntries(headsOf(draftKey))) await dropStored(entry);
  }

  get parts(): readonly Blob[] {
    return this.#parts;
  }

  get size(): number {
    return this.#parts.reduce((sum, part) => sum + part.size, 0);
  }

  add(part: Blob, seconds: number): void {
    this.#parts.push(part);
    this.seconds = seconds;
    void this.#save();
  }

  /** A message that was streaming may end under another id, and its widget's recording moves with it. */
  async moveTo(draftKey: string): Promise<void> {
    await this.#write(async () => {
      const before = this.#headKey;
      this.draftKey = draftKey;
      if (before && this.#stored > 0) await kvSetAll([[before, undefined], this.#head]);
    });
  }

  /** Lets others have it, once all of it is stored. */
  async leave(): Promise<void> {
    await this.#save();
    if (this.#dropped || this.draftKey === undefined || this.#stored === this.#parts.length) this.#letGo();
    else unstoredTakes.add(this);
  }

  async drop(): Promise<void> {
    this.#dropped = true;
    await this.#write(async () => {
      if (this.#headKey && this.#stored > 0) await kvRemoveAll(partsOf(this.id), this.#headKey);
    });
    this.#letGo();
  }

  get #headKey(): string | undefined {
    return this.draftKey === undefined ? undefined : headsOf(this.draftKey) + this.id;
  }

  get #head(): [string, unknown] {
    const { id, mime, seconds, at } = this;
    return [this.#headKey ?? '', { id, mime, seconds, at }];
  }

  /** Parts that could not be stored are tried again with the next one, so that the store never has a gap. */
  #save(): Promise<void> {
    return this.#write(async () => {
      const from = this.#stored;
      const parts = this.#parts.slice(from);
      if (this.#dropped || !this.#headKey || parts.length === 0 || this.size > maxTakeBytes) return;
      await kvSetAll([this.#head, ...parts.map((part, index) => [partKey(this.id, from + index), part] as const)]);
      this.#stored += parts.length;
      for (let index = from; index < this.#stored; index++) await this.#readBack(index);
    });
  }

  /** What was recorded is in memory; what comes from the store lies on the disk. */
  async #readBack(index: number): Promise<void> {
    const stored = await idbKv?.get(partKey(this.id, index));
    if (stored instanceof Blob && stored.size === this.#parts[index]?.size) this.#parts[index] = stored;
  }

  async #write(work: () => Promise<void>): Promise<void> {
    if (idbKv) await this.#writes.run(work).catch((error) => console.warn('[ostrel] recording not stored', error));
  }

  #letGo(): void {
    void this.#lock.then((letGo) => letGo?.());
  }
}

async function dropEnded(): Promise<void> {
  for (const [key, head] of await kvEntries('take:')) {
    const { id, at } = asObject(head);
    if (Date.now() - (asNumber(at) ?? 0) <= weekMs) continue;
    const draftKey = key.slice('take:'.length, -`:${asText(id)}`.length);
    if (await hasPlaceEnded(draftKey)) await dropStored([key, head]);
  }
}

async function dropStored([key, head]: [string, unknown]): Promise<void> {
  await kvRemoveAll(partsOf(asText(asObject(head).id)), key);
}
