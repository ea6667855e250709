import type { CalendarKind } from '../../../common/connectors/calendar-kinds.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { asNumber, type JsonObject } from '../../../common/json.ts';
import { type CalendarSource, daysRead } from '../../../common/records/calendar-source.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { Services } from '../../services.ts';
import type { CalendarProvider, ProviderEntry, ReadWindow } from '../calendar-provider.ts';
import { failureCode, failureText } from '../texts.ts';
import type { CalendarMirror } from './calendar-mirror.ts';
import type { CalendarSourceRepo } from './calendar-source-repo.ts';

interface ReaderParts {
  sources: CalendarSourceRepo;
  mirror: CalendarMirror;
  providers: Partial<Record<CalendarKind, CalendarProvider>>;
  zone(): string;
  /** A read began or ended. */
  changed(): void;
  needsReconnect(sourceId: string): void;
  /** Runs once the entries of a read have landed. */
  landed(source: CalendarSource, window: ReadWindow): Promise<void>;
}

const freshMs = 30 * secondMs;
const maxTries = 3;

/** From a week ago to two months ahead. */
export function readWindow(now: number, zone: string): ReadWindow {
  const today = localDate(now, zone);
  return {
    from: localInstant(addDays(today, -daysRead.back), 0, zone),
    to: localInstant(addDays(today, daysRead.ahead), 0, zone),
  };
}

/** Reads connected calendars into the mirror, each one at a time. A failed read leaves the mirror as it was. */
export class SourceReader {
  readonly #reads = new SharedWork<void>();
  /** Calendars that changed while they were read: what was read may lack that. */
  readonly #overtaken = new Set<string>();
  #stopped = false;

  constructor(
    private readonly services: Services,
    private readonly parts: ReaderParts,
  ) {}

  isReading(sourceId: string): boolean {
    return this.#reads.has(sourceId);
  }

  /** Mirrors what was just written to the calendar, which a running read may not know of. */
  change(source: CalendarSource, upserts: ProviderEntry[], removals: string[]): void {
    this.#overtake(source.id);
    this.parts.mirror.change(source, upserts, removals);
  }

  /** Does nothing for a calendar that was read just now, unless it is forced. Never fails. */
  async read(sourceId: string, reason: string, isForced = false): Promise<void> {
    const isRunning = this.isReading(sourceId);
    if (isRunning && isForced) this.#overtake(sourceId);
    const source = this.parts.sources.get(sourceId);
    if (!source || (!isRunning && !isForced && this.#isFresh(source))) return;
    const read = this.#reads.run(sourceId, () => this.#read(sourceId, reason));
    if (!isRunning) this.parts.changed();
    await read;
    if (!isRunning && !this.#stopped) this.parts.changed();
  }

  #isFresh({ status, lastSyncAt }: CalendarSource): boolean {
    return status === 'ok' && lastSyncAt !== undefined && Math.abs(this.services.clock.now() - lastSyncAt) < freshMs;
  }

  /** Reads that still run touch nothing any more. */
  stop(): void {
    this.#stopped = true;
  }

  #overtake(sourceId: string): void {
    if (this.isReading(sourceId)) this.#overtaken.add(sourceId);
  }

  #keepUnclear(id: string, unclear = 0): void {
    const { sources } = this.parts;
    const state = sources.state(id);
    if (unclearIn(state) !== unclear) sources.setState(id, { ...state, unclear }, this.services.clock.now());
  }

  /** Once more when it was overtaken, though not for ever. */
  async #read(id: string, reason: string): Promise<void> {
    for (let tries = 1; ; tries++) {
      this.#overtaken.delete(id);
      const isOvertaken = () => tries < maxTries && this.#overtaken.has(id);
      await this.#readOnce(id, reason, isOvertaken);
      if (this.#stopped || !isOvertaken()) return;
    }
  }

  async #readOnce(id: string, reason: string, isOvertaken: () => boolean): Promise<void> {
    const { sources, mirror, providers, zone, needsReconnect, landed } = this.parts;
    const { log, clock } = this.services;
    const source = sources.get(id);
    if (!source) return;
    try {
      const window = readWindow(clock.now(), zone());
      const result = await providerOf(providers, source).read(source, window, zone());
      if (this.#stopped || isOvertaken() || !sources.get(id)) return;
      if ('full' in result) mirror.replace(source, result.full);
      else mirror.change(source, result.upserts, result.removals);
      result.keep?.();
      this.#keepUnclear(id, result.unclear);
      await landed(sources.get(id) ?? source, window);
      if (!this.#stopped) sources.patch(id, { status: 'ok', error: null, lastSyncAt: clock.now() });
    } catch (error) {
      if (this.#stopped || isOvertaken()) return;
      if (error instanceof ReconnectNeeded) return needsReconnect(id);
      const { kind } = source;
      sources.patch(id, { status: 'error', error: failureText(error, kind, 'read') });
      log.warn('calendar source did not sync', { sourceId: id, kind, reason, code: failureCode(error) });
    }
  }
}

/** By the state that is kept of a calendar, how many of its entries repeat in a way that is not understood. */
export function unclearIn({ unclear }: JsonObject): number {
  return asNumber(unclear) ?? 0;
}

function providerOf(providers: ReaderParts['providers'], { kind }: CalendarSource): CalendarProvider {
  const provider = Object.hasOwn(providers, kind) ? providers[kind] : undefined;
  return provider ?? throwUnavailable('This kind of calendar is not known to this version of Tamsel.');
}
