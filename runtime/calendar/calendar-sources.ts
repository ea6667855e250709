import { type CalendarKind, calendarKindFacts, type SignInKind } from '../../common/connectors/calendar-kinds.ts';
import { throwBadRequest, throwNotFound, throwUnavailable } from '../../common/errors.ts';
import { humanId, isPersonId } from '../../common/ids.ts';
import { nameAmong } from '../../common/named.ts';
import { localSource } from '../../common/records/calendar-entry.ts';
import type { CalendarSource, CalendarSourceView } from '../../common/records/calendar-source.ts';
import { SharedWork } from '../../common/shared-work.ts';
import { joined, quoted } from '../../common/text/wording.ts';
import { secondMs } from '../../common/time/durations.ts';
import { fullDateTime } from '../../common/time/format-time.ts';
import { localDate } from '../../common/time/local-time.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import { GoogleBlockWriter } from './blocks/google-block-writer.ts';
import {
  addCaldavAccount,
  type CaldavAccount,
  calendarsToChoose,
  changeCaldavPassword,
  chooseCalendar,
} from './caldav/add-caldav-account.ts';
import { CalDavCalendar } from './caldav/caldav-calendar.ts';
import type { CalendarProvider, ReadWindow } from './calendar-provider.ts';
import { GoogleCalendar } from './google/google-calendar.ts';
import { MeetingWriter } from './meetings/meeting-writer.ts';
import { MicrosoftCalendar } from './microsoft/microsoft-calendar.ts';
import type { LoopbackConsent } from './sign-in/loopback-consent.ts';
import { CalendarMirror } from './sources/calendar-mirror.ts';
import { CalendarSourceRepo } from './sources/calendar-source-repo.ts';
import type { ProviderParts } from './sources/provider-parts.ts';
import { addPublishedCalendar, calendarOfLink, PublishedCalendar } from './sources/published-calendar.ts';
import { readWindow, SourceReader, unclearIn } from './sources/source-reader.ts';
import { sourceView } from './sources/source-view.ts';
import { signInExpired } from './texts.ts';
import { entrySpan } from './tools/entry-view.ts';
import { isRoomId } from './who/calendar-who.ts';

const firstReadMs = 4 * secondMs;
const unclearText = 'some of what repeats there';
const freshenWaitMs = 10 * secondMs;

/** The connected calendars: published links, CalDAV accounts, and accounts at Google and Microsoft. */
export class CalendarSources {
  /** What is written into them. */
  readonly meetings: MeetingWriter;
  readonly signIns: Record<SignInKind, LoopbackConsent>;
  readonly #sources: CalendarSourceRepo;
  readonly #mirror: CalendarMirror;
  readonly #providers: Record<CalendarKind, CalendarProvider>;
  readonly #reader: SourceReader;
  readonly #blocks: GoogleBlockWriter;
  readonly #adding = new SharedWork<CalendarSourceView>();
  #firstRead?: unknown;
  /** When hours were last asked for. */
  #askedAt = 0;
  #subscriptions: (() => void)[] = [];

  constructor(private readonly services: Services) {
    const { db, kv, log } = services;
    const sources = new CalendarSourceRepo(db, kv);
    const mirror = new CalendarMirror(services, sources);
    const parts: ProviderParts = {
      sources,
      entries: mirror.entries,
      selfPc: () => services.pcs.self()?.id ?? 'this-pc',
      zone: () => personZone(services),
      changed: () => this.#changed(),
      connected: (id) => void this.#reader.read(id, 'connect', true),
    };
    const google = new GoogleCalendar(services, parts);
    const microsoft = new MicrosoftCalendar(services, parts);
    const needsReconnect = (id: string) => this.#needsReconnect(id);
    this.#sources = sources;
    this.#mirror = mirror;
    this.signIns = { google: google.consent, microsoft: microsoft.consent };
    this.#providers = {
      ics: new PublishedCalendar(services),
      caldav: new CalDavCalendar(services, parts),
      google,
      microsoft,
    };
    this.#blocks = new GoogleBlockWriter(services, { ...parts, google, needsReconnect });
    this.#reader = new SourceReader(services, {
      ...parts,
      mirror,
      providers: this.#providers,
      needsReconnect,
      landed: async (source, window) => {
        if (source.kind === 'google') await this.#blocks.reconcile(source, window);
      },
    });
    this.meetings = new MeetingWriter({
      ...parts,
      log,
      providers: this.#providers,
      mirror: this.#reader,
      canSignIn: (kind) => this.signIns[kind].whyNot === undefined,
      needsReconnect,
      resync: (id) => void this.#reader.read(id, 'reply', true),
    });
  }

  /** Reads them a few seconds later, when the start has calmed down. */
  start(): void {
    if (this.#subscriptions.length > 0) return;
    const { calendar, bus } = this.services;
    this.#blocks.start();
    this.#subscriptions = [
      calendar.onLocalChange((change) => this.#blocks.changed(change)),
      bus.on('person.upserted', ({ id, status }) => status === 'revoked' && this.#removeAllOf(id)),
      this.#followZone(),
    ];
    this.#firstRead = unrefTimers.set(() => void this.#readAll('start'), firstReadMs);
  }

  /** The PC woke up, or the person came back to it. */
  resumed(): void {
    void this.#readAll('resume');
  }

  stop(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    unrefTimers.clear(this.#firstRead);
    for (const signIn of Object.values(this.signIns)) signIn.stop();
    this.#blocks.stop();
    this.#reader.stop();
  }

  list(ownerId: string): CalendarSourceView[] {
    return this.#sources.list(ownerId).map((source) => this.#viewOf(source));
  }

  /** The owner's calendars, then those of all rooms. */
  listWithRooms(ownerId: string): CalendarSourceView[] {
    const rooms = this.#sources.list().filter((source) => isRoomId(source.ownerId));
    return [...this.list(ownerId), ...rooms.map((source) => this.#viewOf(source))];
  }

  /** What people call a calendar: of namesakes also whose it is, the service, or when it was connected. */
  nameOf(id: string): string | undefined {
    const zone = personZone(this.services);
    const room = ({ ownerId }: CalendarSource) => (isRoomId(ownerId) ? ownerId.replace(/^room:/, '') : undefined);
    const service = ({ kind }: CalendarSource) => calendarKindFacts(kind).shownAs;
    const connectedOn = ({ createdAt }: CalendarSource) => localDate(createdAt, zone);
    const connectedAt = ({ createdAt }: CalendarSource) => fullDateTime(createdAt, zone);
    const traits = [room, service, connectedOn, connectedAt];
    // Nobody sees a colleague's beside others.
    const listOf = ({ ownerId }: CalendarSource) => (isPersonId(ownerId) ? ownerId : humanId);
    const source = this.#sources.get(id);
    const beside = source ? this.#sources.list().filter((one) => listOf(one) === listOf(source)) : [];
    return nameAmong(id, beside, ({ label }) => label, traits);
  }

  entryNameOf(id: string): string | undefined {
    return calendarEntryName(this.services, id);
  }

  /** Connected once more, each of its appointments would stand there twice. */
  addIcs({ url, label, room }: { url: string; label?: string; room?: string }, by: string) {
    const ownerId = room && isRoomId(room) ? room : ownerOf(by);
    return this.#adding.run(`${ownerId} ${url}`, async () => {
      const known = await calendarOfLink(this.services, this.#sources.list(ownerId), url);
      if (known) {
        await this.#reader.read(known.id, 'connect', true);
        const { status, error = '' } = this.#stored(known.id);
        if (status === 'error') throwUnavailable(error);
        return this.update(known.id, { label, visible: true });
      }
      const place = { sources: this.#sources, mirror: this.#mirror };
      const zone = personZone(this.services);
      const source = await addPublishedCalendar(this.services, place, { url, label, ownerId, zone });
      this.#changed();
      return this.#viewOf(source);
    });
  }

  async addCaldav(account: CaldavAccount, by: string): Promise<CalendarSourceView> {
    const source = await addCaldavAccount(this.services, this.#sources, account, ownerOf(by));
    this.services.log.info('caldav calendar added', { sourceId: source.id });
    await this.#reader.read(source.id, 'connect', true);
    return this.#viewOf(this.#stored(source.id));
  }

  /** What connects the account from now on. The server has to take it first. */
  async changePassword(id: string, password: string): Promise<CalendarSourceView> {
    const source = this.#stored(id);
    if (source.kind !== 'caldav') throwBadRequest('This calendar has no password.');
    await changeCaldavPassword(this.services, this.#sources, source, password);
    await this.#reader.read(id, 'connect', true);
    return this.#viewOf(this.#stored(id));
  }

  /** An empty colour clears it. `takesNew`: the id of the account's calendar that new appointments go to. */
  update(
    id: string,
    {
      label,
      visible,
      color,
      takesNew,
    }: Partial<Pick<CalendarSource, 'label' | 'visible' | 'color'>> & { takesNew?: string },
  ) {
    const before = this.#stored(id);
    if (takesNew !== undefined) chooseCalendar(this.services, this.#sources, before, takesNew);
    this.#sources.patch(id, { label: label || undefined, visible, color: color === '' ? null : color });
    const source = this.#stored(id);
    if (source.visible !== before.visible) this.#mirror.announce(source);
    this.#changed();
    return this.#viewOf(source);
  }

  async remove(id: string): Promise<void> {
    const { db, secrets, log } = this.services;
    const source = this.#stored(id);
    const { secretId } = source;
    await this.#providers[source.kind]?.disconnect?.(source).catch(() => {});
    // First, so that no secret is left that nobody knows of.
    if (secretId) guarded(log, 'calendar source secret not removed', () => secrets.remove(secretId), { sourceId: id });
    db.tx(() => {
      this.#mirror.replace(source, []);
      this.#sources.delete(id);
    });
    this.#changed();
  }

  /** Without an id, all of them. Gives the owner's calendars and the rooms' once every read has ended. */
  async sync(id: string | undefined, reason = 'button'): Promise<CalendarSourceView[]> {
    if (id === undefined) await this.#readAll(reason);
    else await this.#reader.read(this.#stored(id).id, reason);
    return this.listWithRooms(humanId);
  }

  /**
   * Before hours are offered or booked: what was added on a phone a moment ago takes its time. Does not wait long, so
   * `unread` says whose appointments are not known now.
   */
  async freshen(): Promise<void> {
    this.#askedAt = this.services.clock.now();
    const shown = this.#sources.list().filter(({ visible }) => visible);
    await waitAtMost(freshenWaitMs, Promise.all(shown.map(({ id }) => this.#reader.read(id, 'asked', true))));
  }

  /**
   * The names of the owner's calendars whose appointments may be missing in that time: they could not be read when hours were
   * last asked for, or of those days they never are.
   */
  unread(ownerId: string, { from, to }: ReadWindow): string[] {
    const zone = personZone(this.services);
    const read = readWindow(this.services.clock.now(), zone);
    const neverRead = joined(' and ', [
      from < read.from && `before ${localDate(read.from, zone)}`,
      to > read.to && `after ${localDate(read.to - 1, zone)}`,
    ]);
    return this.#sources
      .list(ownerId)
      .filter(({ visible }) => visible)
      .flatMap((source) => {
        const { id, label, status, lastSyncAt = 0 } = source;
        const isUnread = status !== 'ok' || lastSyncAt < this.#askedAt || this.#cannotRead(source) !== undefined;
        const lacks = neverRead || (!isUnread && unclearIn(this.#sources.state(id)) > 0 && unclearText);
        return isUnread || lacks ? (this.nameOf(id) ?? label) + (lacks ? ` (${lacks})` : '') : [];
      });
  }

  /** Why this calendar takes no meetings now. */
  whyNot(sourceId: string): string | undefined {
    const source = this.#sources.get(sourceId);
    return source ? this.meetings.whyNot(source) : 'This calendar is no longer connected.';
  }

  /** Also when it only waits for the person. */
  takesMeetings(sourceId: string): boolean {
    const source = this.#sources.get(sourceId);
    return source !== undefined && this.meetings.takesMeetings(source);
  }

  async #readAll(reason: string, isForced = false): Promise<void> {
    await Promise.all(this.#sources.list().map(({ id }) => this.#reader.read(id, reason, isForced)));
  }

  /** Whole days begin and end at other times there. */
  #followZone(): () => void {
    let zone = personZone(this.services);
    return this.services.bus.on('settings.updated', () => {
      const before = zone;
      zone = personZone(this.services);
      if (zone !== before) void this.#readAll('zone', true);
    });
  }

  /** Their access has ended, so nobody else could disconnect what they connected here. */
  #removeAllOf(personId: string): void {
    for (const { id } of this.#sources.list(personId)) {
      void guardedAsync(this.services.log, 'calendar of a former colleague not removed', () => this.remove(id), { id });
    }
  }

  #stored(id: string): CalendarSource {
    return this.#sources.get(id) ?? throwNotFound('Calendar', { id });
  }

  #needsReconnect(id: string): void {
    const { kind } = this.#sources.get(id) ?? {};
    if (!kind) return;
    this.#sources.patch(id, { status: 'reconnect', error: signInExpired(kind).message });
    if (kind === 'google') this.signIns.google.tokens.forget(id);
    this.#changed();
  }

  #changed(): void {
    this.services.bus.emit('calendar.sources', { ownerId: humanId });
  }

  #cannotRead(source: CalendarSource): string | undefined {
    return this.#providers[source.kind]?.cannotRead?.(source);
  }

  #viewOf(source: CalendarSource): CalendarSourceView {
    const closed = source.status === 'ok' ? this.#cannotRead(source) : undefined;
    const isReading = this.#reader.isReading(source.id);
    const isDav = source.kind === 'caldav';
    const takesBlocks = this.#blocks.writer(source.ownerId)?.id === source.id;
    const named = { ...source, label: this.nameOf(source.id) ?? source.label };
    return sourceView(closed ? { ...named, status: 'reconnect', error: closed } : named, {
      writable: takesBlocks || !this.meetings.whyNot(source),
      isReading,
      makesTeams: Boolean(this.#sources.state(source.id).meetingProvider),
      unclear: unclearIn(this.#sources.state(source.id)),
      calendars: isDav ? calendarsToChoose(this.#sources, source) : undefined,
      tellsOthers: !isDav || this.#sources.state(source.id).tellsOthers !== false,
    });
  }
}

/** A colleague's calendar is theirs; all others are the owner's. */
function ownerOf(by: string): string {
  return isPersonId(by) ? by : humanId;
}

/** An appointment as whoever is asked about it knows it: one title may stand on many days and in several calendars. */
export function calendarEntryName(
  services: Pick<Services, 'calendar' | 'calendarSources' | 'settings'>,
  id: string,
): string | undefined {
  const entry = services.calendar.repo.get(id);
  if (!entry || entry.kind === 'todo') return undefined;
  const { when } = entrySpan(entry, personZone(services));
  const calendar = entry.sourceId === localSource ? undefined : services.calendarSources.nameOf(entry.sourceId);
  const title = quoted((entry.title || 'Busy').replaceAll('"', "'"), 60);
  return `${title} (${joined(', ', [when, calendar && `in ${quoted(calendar, 60)}`])})`;
}
