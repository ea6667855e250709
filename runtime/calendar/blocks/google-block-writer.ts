import { humanId } from '../../../common/ids.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { Services } from '../../services.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { isPrivateWork } from '../../tasks/work/is-private-work.ts';
import type { CalendarChange } from '../calendar-changes.ts';
import type { ReadWindow } from '../calendar-provider.ts';
import { isLocal } from '../store/busy.ts';
import { CalendarRepo } from '../store/calendar-repo.ts';
import { type BlockEvent, blockEvent, isSameBlock } from './block-event.ts';

const calendarName = 'Tamsel';
const maxKnown = 10;
/** A listing that finds nothing, and tells whether the calendar is there. */
const emptyDay = { timeMin: '2000-01-01T00:00:00Z', timeMax: '2000-01-02T00:00:00Z' };

/** The calls to Google Calendar that blocks need. */
export interface BlocksApi {
  createCalendar(summary: string, timeZone: string): Promise<string>;
  listEvents(calendarId: string, query: Record<string, string>): Promise<{ items: BlockEvent[] }>;
  /** Makes the event when there is none of that id. */
  putEvent(calendarId: string, eventId: string, event: BlockEvent): Promise<unknown>;
  /** One that is not there counts as deleted. */
  deleteEvent(calendarId: string, eventId: string): Promise<unknown>;
}

interface BlockWriterParts {
  sources: {
    list(ownerId?: string): CalendarSource[];
    get(id: string): CalendarSource | undefined;
    patch(id: string, fields: { writeCalendarId: string }): void;
  };
  google: { api(source: CalendarSource): BlocksApi; canWriteScope(source: CalendarSource): boolean };
  /** The device id of this PC. */
  selfPc(): string;
  zone(): string;
  /** Marks the source for a new sign-in. */
  needsReconnect(sourceId: string): void;
}

/**
 * Copies the person's own entries as busy time into a calendar of its own in their Google account. What a live copy
 * misses, the next read of that account repairs.
 */
export class GoogleBlockWriter {
  readonly #entries: CalendarRepo;
  /** The ids of changed entries, oldest first. */
  readonly #queue = new Set<string>();
  readonly #calendar: BlocksCalendar;
  #draining = false;
  #stopped = true;

  constructor(
    private readonly services: Services,
    private readonly parts: BlockWriterParts,
  ) {
    this.#entries = new CalendarRepo(services.db, { zone: parts.zone, person: () => services.pcs.person() });
    this.#calendar = new BlocksCalendar(services, parts);
  }

  start(): void {
    this.#stopped = false;
  }

  stop(): void {
    this.#stopped = true;
    this.#queue.clear();
  }

  /** The account that takes the blocks of an owner. */
  writer(ownerId = humanId): CalendarSource | undefined {
    return this.parts.sources.list(ownerId).find((source) => this.writes(source));
  }

  writes(source: CalendarSource): boolean {
    const { kind, status, secretId, pcDeviceId } = source;
    const signedInHere = kind === 'google' && secretId && pcDeviceId === this.parts.selfPc();
    return Boolean(signedInHere) && status !== 'reconnect' && this.parts.google.canWriteScope(source);
  }

  changed(change: CalendarChange): void {
    if (this.#stopped) return;
    if ('removed' in change) this.#queue.add(change.removed);
    else if (isLocal(change) && change.ownerId === humanId) this.#queue.add(change.id);
    if (this.#queue.size > 0 && !this.#draining) void this.#drain();
  }

  /** Makes the blocks of the window match the entries. */
  async reconcile(source: CalendarSource, { from, to }: ReadWindow): Promise<void> {
    if (!this.writes(source)) return;
    const api = this.parts.google.api(source);
    const query = {
      timeMin: new Date(from).toISOString(),
      timeMax: new Date(to).toISOString(),
      singleEvents: 'true',
    };
    await this.#inBlocksCalendar(source, api, async (calendarId) => {
      const blocks = await blocksIn(api, calendarId, query);
      const [left, ofEntry] = [new Set(blocks), new Map(blocks.map((block) => [entryOf(block), block]))];
      for (const entry of this.#entries.inRange(source.ownerId, from, to).filter(isLocal)) {
        const wanted = this.#blockOf(entry);
        const stored = ofEntry.get(entry.id);
        if (stored) left.delete(stored);
        if (!stored || !isSameBlock(stored, wanted))
          await api.putEvent(calendarId, stored?.id ?? keyOf(entry.id), wanted);
      }
      for (const block of left)
        if (block.id && !this.#isNewsToThisPc(block)) await api.deleteEvent(calendarId, block.id);
    });
  }

  /** Planned on another of the person's PCs, from which it has yet to come: the two may seldom be on together. */
  #isNewsToThisPc(block: BlockEvent): boolean {
    const { db, pcs } = this.services;
    const units = new SyncUnits(db);
    const isKnown = ['calendar_events', 'tasks'].some((kind) => units.get(kind, entryOf(block) ?? ''));
    return !isKnown && pcs.isOwnPc(block.extendedProperties?.private?.pcId ?? '');
  }

  async #drain(): Promise<void> {
    this.#draining = true;
    for (const entryId of this.#queue) {
      this.#queue.delete(entryId);
      const source = this.writer();
      if (!source) this.#queue.clear();
      else await this.#write(source, entryId).catch((error: unknown) => this.#failed(source, error));
    }
    this.#draining = false;
  }

  #failed({ id }: CalendarSource, error: unknown): void {
    if (this.#stopped) return;
    if (error instanceof ReconnectNeeded) {
      this.#queue.clear();
      this.parts.needsReconnect(id);
    } else {
      const text = 'google calendar: a to-do block was not written (the next sync repairs it)';
      this.services.log.warn(text, { error: error instanceof Error ? cutText(error.message, 120) : 'error' });
    }
  }

  async #write(source: CalendarSource, entryId: string): Promise<void> {
    const api = this.parts.google.api(source);
    await this.#inBlocksCalendar(source, api, async (calendarId) => {
      const entry = this.#entries.get(entryId);
      const belongs = entry && isLocal(entry) && entry.ownerId === source.ownerId;
      const found = await blocksIn(api, calendarId, { privateExtendedProperty: `eventId=${entryId}` });
      const ids = found.flatMap((block) => (entryOf(block) === entryId && block.id) || []);
      if (belongs) await api.putEvent(calendarId, ids.shift() ?? keyOf(entryId), this.#blockOf(entry));
      for (const id of ids) await api.deleteEvent(calendarId, id);
    });
  }

  /** The person may have deleted the blocks' calendar: then the step is repeated, once, in a new one. */
  async #inBlocksCalendar(
    { id }: CalendarSource,
    api: BlocksApi,
    step: (calendarId: string) => Promise<void>,
  ): Promise<void> {
    const calendarId = await this.#calendar.idFor(id, api);
    try {
      await step(calendarId);
    } catch (error) {
      if (!(error instanceof HttpFailure) || error.status !== 404) throw error;
      await step(await this.#calendar.idFor(id, api, calendarId));
    }
  }

  #blockOf(entry: CalendarEntry): BlockEvent {
    const task = entry.taskId ? this.services.tasks.repo.get(entry.taskId) : undefined;
    const todo = task && { title: task.title, isPrivate: isPrivateWork(this.services, task) };
    return blockEvent(entry, todo, this.parts.selfPc(), this.parts.zone());
  }
}

/** The person may have put events of their own there. */
async function blocksIn(api: BlocksApi, calendarId: string, query: Record<string, string>): Promise<BlockEvent[]> {
  const { items } = await api.listEvents(calendarId, query);
  return items.filter((event) => event.status !== 'cancelled' && entryOf(event) !== undefined);
}

function entryOf({ extendedProperties }: BlockEvent): string | undefined {
  return extendedProperties?.private?.eventId;
}

/** The same for every copy of an entry and on every PC, so that a copy replaces the last one. */
function keyOf(entryId: string): string {
  return sha256Hex(entryId).slice(0, 40);
}

interface Parts {
  sources: {
    get(id: string): CalendarSource | undefined;
    patch(id: string, fields: { writeCalendarId: string }): void;
  };
  zone(): string;
}

/**
 * The calendar for blocks in a Google account. Its id is a setting, which all PCs share: with one for each PC, or one more
 * each time the account is connected, the person would see every entry several times.
 */
class BlocksCalendar {
  /** A read and a live copy may both find that there is no calendar yet. */
  readonly #finding = new SharedWork<string>();

  constructor(
    private readonly services: Pick<Services, 'settings'>,
    private readonly parts: Parts,
  ) {}

  /** `gone` is one that the person has deleted. */
  async idFor(sourceId: string, api: BlocksApi, gone?: string): Promise<string> {
    const { sources } = this.parts;
    const stored = sources.get(sourceId)?.writeCalendarId;
    if (stored && stored !== gone) {
      this.#remember(stored);
      return stored;
    }
    return this.#finding.run(sourceId, async () => {
      const writeCalendarId =
        (await this.#known(api, gone)) ?? (await api.createCalendar(calendarName, this.parts.zone()));
      this.#remember(writeCalendarId);
      sources.patch(sourceId, { writeCalendarId });
      return writeCalendarId;
    });
  }

  async #known(api: BlocksApi, gone: string | undefined): Promise<string | undefined> {
    for (const id of this.#ids()) {
      if (id !== gone && (await isThere(api, id))) return id;
    }
    return undefined;
  }

  #remember(id: string): void {
    const ids = this.#ids();
    if (ids.includes(id)) return;
    this.services.settings.update({ calendar: { googleBlocks: [...ids, id].slice(-maxKnown) } });
  }

  #ids(): string[] {
    return this.services.settings.get().calendar?.googleBlocks ?? [];
  }
}

/** It may be one of another account. */
async function isThere(api: BlocksApi, calendarId: string): Promise<boolean> {
  try {
    await api.listEvents(calendarId, emptyDay);
    return true;
  } catch (error) {
    if (error instanceof HttpFailure && [403, 404, 410].includes(error.status)) return false;
    throw error;
  }
}
