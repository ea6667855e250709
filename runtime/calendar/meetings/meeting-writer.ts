import type { CalendarKind, SignInKind } from '../../../common/connectors/calendar-kinds.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import { localSource } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Log } from '../../../machine/log/log.ts';
import { HttpFailure, UnreadableAnswer } from '../../net/outgoing/http-json.ts';
import { mayHaveBeenSent } from '../../net/outgoing/may-have-been-sent.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type {
  AddressBusy,
  Answered,
  CalendarProvider,
  HeldEntry,
  ProviderEntry,
  Written,
} from '../calendar-provider.ts';
import type { CalendarRepo } from '../store/calendar-repo.ts';
import { connectHint, failureCode, failureText, kindLabel, noFreeBusyText, signInExpired } from '../texts.ts';
import type { MeetingChange, MeetingInput, MeetingReply } from './meeting.ts';
import { checkMeeting, checkMeetingChange } from './meeting.ts';
import { EntryChanged, entryVersion, type SeenEntry } from './seen-entry.ts';

interface MeetingWriterParts {
  entries: CalendarRepo;
  sources: { list(ownerId?: string): CalendarSource[]; get(id: string): CalendarSource | undefined };
  /** Removing a remote id removes its series. */
  mirror: { change(source: CalendarSource, upserts: ProviderEntry[], removals: string[]): unknown };
  providers: Partial<Record<CalendarKind, CalendarProvider>>;
  log: Log;
  canSignIn(kind: SignInKind): boolean;
  /** Marks the source for a new sign-in. */
  needsReconnect(sourceId: string): void;
  /** Starts a forced read. */
  resync(sourceId: string): void;
}

/** A mirrored entry, and the calendar that has it. */
interface Place {
  entry: CalendarEntry;
  source: CalendarSource;
}

const maxComment = 500;

/**
 * Right before a meeting is written, and after all that were asked for earlier: throws where its time was taken meanwhile.
 * "anyhow" is for a person who wants it beside something else.
 */
export type LookAgain = (() => Promise<void>) | 'anyhow';

/** Writes meetings into connected calendars, and shows each change here before the next read brings it. */
export class MeetingWriter {
  /** Two that look for free time at once would both find the same. */
  readonly #bookings = new SerialQueue();

  constructor(private readonly parts: MeetingWriterParts) {}

  row(entryId: string): CalendarEntry | undefined {
    const entry = this.parts.entries.get(entryId);
    return entry?.kind === 'todo' ? undefined : entry;
  }

  /** Why the source takes no meetings now. */
  whyNot(source: CalendarSource): string | undefined {
    const provider = this.parts.providers[source.kind];
    if (!provider) return `${kindLabel(source.kind)} is a kind of calendar this version does not know.`;
    if (!provider.put)
      return `${kindLabel(source.kind)} is read only (added by link). ${connectHint(this.parts.canSignIn)}`;
    return source.status === 'reconnect' ? signInExpired(source.kind).message : provider.cannotWrite?.(source);
  }

  /** Also one that only waits for the person: to sign in again, or to say where. */
  takesMeetings(source: CalendarSource): boolean {
    const provider = this.parts.providers[source.kind];
    return provider?.put !== undefined && (!provider.cannotWrite?.(source) || provider.awaitsChoice?.(source) === true);
  }

  /**
   * The first calendar that takes an owner's meetings; else the reason of the one that comes closest. While that first one
   * waits for the person, no other takes its place: one may be theirs at work, the other their family's.
   */
  writer(ownerId: string, sourceId?: string): { source: CalendarSource } | { reason: string } {
    const sources = this.parts.sources.list(ownerId).filter(({ id }) => sourceId === undefined || id === sourceId);
    const source = sources.find((candidate) => this.takesMeetings(candidate));
    if (source && !this.whyNot(source)) return { source };
    const closest = source ?? sources.find(({ kind }) => kind !== 'ics') ?? sources[0];
    if (closest) return { reason: this.whyNot(closest) ?? '' };
    if (sourceId) return { reason: 'No connected calendar with this id (calendar.connect list shows them).' };
    return {
      reason: `No calendar connected on this PC can take appointments yet. ${connectHint(this.parts.canSignIn)}`,
    };
  }

  async put(ownerId: string, input: MeetingInput, look: LookAgain, sourceId?: string): Promise<Written<CalendarEntry>> {
    const meeting = checkMeeting(input);
    const found = this.writer(ownerId, sourceId);
    if (!('source' in found)) throwBadRequest(found.reason);
    const { source } = found;
    return this.#bookings.run(async () => {
      if (look !== 'anyhow') await look();
      const written = await this.#ask(source, 'written', (provider) => provider.put?.(source, meeting));
      return { ...written, entry: this.#landed(source, written.entry) };
    });
  }

  /** `changeOf` gets the entry as its calendar has it, which gives what the change leaves open. */
  async change(
    ownerId: string,
    seen: SeenEntry,
    changeOf: (now: ProviderEntry) => MeetingChange,
  ): Promise<Written<CalendarEntry>> {
    const place = this.#connected(seen.id);
    if (place.entry.ownerId !== ownerId) {
      throw new OstrelError('forbidden', "This entry is in someone else's calendar.");
    }
    return this.#bookings.run(() => this.#change(place, seen, changeOf));
  }

  async #change(
    place: Place,
    seen: SeenEntry,
    changeOf: (now: ProviderEntry) => MeetingChange,
  ): Promise<Written<CalendarEntry>> {
    const held = (await this.#hold(place, seen)) ?? throwGone();
    const change = checkMeetingChange(changeOf(held.now));
    const written = await this.#write(place, () => held.change(change));
    return { ...written, entry: this.#landed(place.source, written.entry, place.entry) };
  }

  /** Nothing when it was gone already. */
  async remove(seen: SeenEntry, comment?: string): Promise<Written<undefined> | undefined> {
    const place = this.#connected(seen.id);
    const held = await this.#hold(place, seen);
    if (!held) return undefined;
    const written = await this.#write(place, () => held.remove(shortComment(comment)));
    this.#drop(place);
    return written;
  }

  async reply(seen: SeenEntry, reply: MeetingReply): Promise<Answered<CalendarEntry>> {
    const place = this.#connected(seen.id);
    const held = (await this.#hold(place, seen)) ?? throwGone();
    const answered = await this.#write(place, () => held.reply({ ...reply, comment: shortComment(reply.comment) }));
    this.parts.resync(place.source.id);
    if (answered.entry) return { ...answered, entry: this.#landed(place.source, answered.entry, place.entry) };
    this.#drop(place);
    return { ...answered, entry: undefined };
  }

  async freeBusy(ownerId: string, addresses: readonly string[], from: number, to: number): Promise<AddressBusy[]> {
    const { sources, providers, needsReconnect } = this.parts;
    const unknown = (text: string) => addresses.map((address) => ({ address, unknown: text }));
    const source = sources
      .list(ownerId)
      .find(({ kind, status }) => providers[kind]?.freeBusy && status !== 'reconnect');
    if (!source) return unknown(noFreeBusyText);
    try {
      return (await providers[source.kind]?.freeBusy?.(source, addresses, from, to)) ?? unknown(noFreeBusyText);
    } catch (error) {
      if (!(error instanceof ReconnectNeeded)) return unknown(failureText(error, source.kind, 'read'));
      needsReconnect(source.id);
      return unknown(signInExpired(source.kind).message);
    }
  }

  #connected(entryId: string): Place {
    const entry = this.row(entryId);
    if (!entry) throw new OstrelError('not_found', 'No calendar entry with this id.');
    const source = entry.sourceId === localSource ? undefined : this.parts.sources.get(entry.sourceId);
    if (!source) throwBadRequest("This entry is in Tamsel's own calendar, not in a connected one.");
    return { entry, source };
  }

  /** The entry, if its calendar still has it as it was seen: whatever changes one begins here. Nothing when it is gone. */
  async #hold(place: Place, { version }: Pick<SeenEntry, 'version'>): Promise<HeldEntry | undefined> {
    const { source, entry } = place;
    const held = await this.#ask(source, 'read', (provider) => provider.hold?.(source, entry));
    if (held) {
      const found = entryVersion(held.now);
      if (found !== version) throw new EntryChanged(this.#landed(source, held.now, entry), found);
      return held;
    }
    this.#drop(place);
    // It may only have gone to another of the person's calendars.
    this.parts.resync(source.id);
    return undefined;
  }

  async #write<T>(place: Place, step: () => Promise<T>): Promise<T> {
    try {
      return await this.#ask(place.source, 'written', step);
    } catch (error) {
      if (!(error instanceof OstrelError) || error.code !== 'conflict') throw error;
      // Changed in the moment since it was held. No version matches this one.
      await this.#hold(place, { version: '' });
      throwGone();
    }
  }

  /** `step` gives nothing when the provider has no such operation. */
  async #ask<T>(
    source: CalendarSource,
    done: 'read' | 'written',
    step: (provider: CalendarProvider) => Promise<T> | undefined,
  ): Promise<T> {
    const { providers, log, needsReconnect } = this.parts;
    const { id: sourceId, kind } = source;
    const provider = providers[kind];
    const reason = this.whyNot(source);
    if (reason || !provider) throwBadRequest(reason ?? '');
    try {
      return await (step(provider) ?? throwBadRequest(`${kindLabel(kind)} cannot do that.`));
    } catch (error) {
      log.warn('calendar entry not written', { sourceId, kind, code: failureCode(error) });
      if (error instanceof ReconnectNeeded) {
        needsReconnect(sourceId);
        throw new OstrelError('unavailable', signInExpired(kind).message);
      }
      const told = { cause: error };
      const failure =
        error instanceof OstrelError ? error : new OstrelError('unavailable', failureText(error, kind, done), told);
      throw done === 'written' && mayHaveLanded(failure) ? this.#unsure(sourceId, failure) : failure;
    }
  }

  /** Tried again at once, the same meeting might stand there twice, and its guests be invited twice. */
  #unsure(sourceId: string, { message }: OstrelError): OstrelError {
    this.parts.resync(sourceId);
    const text = 'It may have been written all the same: calendar.list shows it once the calendar was read again.';
    return new OstrelError('unknown_effect', `${message} ${text}`);
  }

  /** A server may give a changed entry another id. */
  #landed(source: CalendarSource, written: ProviderEntry, before?: CalendarEntry): CalendarEntry {
    const { mirror, entries } = this.parts;
    const old = before?.externalId;
    mirror.change(source, [written], old && old !== written.externalId ? [old] : []);
    const entry = entries.byExternal(source.id, written.externalId);
    if (!entry) throw new OstrelError('conflict', 'The calendar was removed meanwhile.');
    return entry;
  }

  #drop({ source, entry: { externalId } }: Place): void {
    if (externalId) this.parts.mirror.change(source, [], [externalId]);
  }
}

function throwGone(): never {
  throw new OstrelError('not_found', 'The entry is no longer in the calendar, so nothing was written.');
}

/** What was sent may have got there, though no answer came back, or none that says what the entry is now. */
function mayHaveLanded(error: OstrelError): boolean {
  const { code, cause } = error;
  const isUnknown = code === 'timeout' || code === 'unknown_effect' || error instanceof UnreadableAnswer;
  // A gateway that gave up does not know what the service behind it did.
  if (cause instanceof HttpFailure) return cause.status === 502 || cause.status === 504;
  return isUnknown || (cause !== undefined && mayHaveBeenSent(cause));
}

function shortComment(comment = ''): string | undefined {
  return firstChars(comment.trim(), maxComment) || undefined;
}
