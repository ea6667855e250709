import { randomUUID } from 'node:crypto';
import type { EachField } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { inTurns, type Turns } from '../../../machine/in-turns.ts';
import type { Services } from '../../services.ts';
import type {
  Answered,
  CalendarProvider,
  HeldEntry,
  ProviderEntry,
  ReadResult,
  ReadWindow,
  Written,
} from '../calendar-provider.ts';
import { RuleBudget } from '../ics/ics-limits.ts';
import { earliest, icsOccurrences, type OccurrenceWindow, occurrencesOf } from '../ics/ics-occurrences.ts';
import { placeOnlineLink } from '../ics/meeting-links.ts';
import { answerIcsDate, answerIcsInvitation } from '../ics/write/answer-ics-invitation.ts';
import { changeIcsObject } from '../ics/write/change-ics-object.ts';
import { newIcsObject, type WriteContext } from '../ics/write/new-ics-object.ts';
import { isSeriesObject } from '../ics/write/object-lines.ts';
import type { MeetingInput } from '../meetings/meeting.ts';
import type { ProviderParts } from '../sources/provider-parts.ts';
import { DavAccount, onlyVersion, pathOfEntry, readDavState } from './dav-account.ts';
import { davError, davUrl } from './dav-client.ts';
import { eventsRequest, readMultistatus, xmlText } from './dav-xml.ts';
import { pathOf } from './discover-caldav.ts';

const noCalendarText = 'This CalDAV account has no calendar Tamsel may write to.';
const lostCalendarText =
  'The calendar that took new appointments is no longer there or only reads. Settings › Calendar says which of the others takes them.';
/** For an object that holds a single entry, whenever that is. */
const anyTime: ReadWindow = { from: Date.UTC(1900, 0), to: Date.UTC(9000, 0) };
const yearMs = 366 * dayMs;

/** Longer paths and versions are no server's own. */
const maxName = 2000;

/** Accounts at servers that speak CalDAV. */
export class CalDavCalendar implements CalendarProvider {
  constructor(
    private readonly services: Services,
    private readonly parts: ProviderParts,
  ) {}

  async read(source: CalendarSource, window: ReadWindow, zone: string): Promise<ReadResult> {
    const { sources } = this.parts;
    const before = sources.state(source.id);
    const account = await (await this.#open(source)).lookAgain();
    const read = await readCalendars(account, window, zone);
    // The person may have chosen another calendar to write to meanwhile.
    const { writeHref, ...found } = account.state;
    const keep = () => {
      const now = sources.state(source.id);
      const chosen = now.writeHref === before.writeHref ? writeHref : now.writeHref;
      sources.setState(source.id, { ...now, ...found, writeHref: chosen }, this.services.clock.now());
    };
    return { ...read, keep };
  }

  cannotWrite({ id }: CalendarSource): string | undefined {
    const { writeHref, writable } = readDavState(this.parts.sources.state(id));
    if (writeHref && (!writable || Object.hasOwn(writable, writeHref))) return undefined;
    return Object.keys(writable ?? {}).length > 1 ? lostCalendarText : noCalendarText;
  }

  awaitsChoice(source: CalendarSource): boolean {
    return this.cannotWrite(source) === lostCalendarText;
  }

  async put(source: CalendarSource, meeting: MeetingInput): Promise<Written<ProviderEntry>> {
    const account = await this.#open(source);
    const { writeHref } = account.state;
    if (!writeHref) throw new OstrelError('forbidden', noCalendarText);
    const context = this.#context(account, meeting.attendees);
    const uid = `tamsel-${randomUUID()}`;
    const path = `${withoutEnd(writeHref, /\//)}/${uid}.ics`;
    const text = newIcsObject(placeOnlineLink(meeting), uid, context);
    const { etag, tellsOthers } = await account.put(path, text, { 'if-none-match': '*' });
    return { entry: await this.#readBack(account, path, text, etag), tellsOthers };
  }

  async hold(source: CalendarSource, entry: CalendarEntry): Promise<HeldEntry | undefined> {
    const path = pathOfEntry(entry);
    const account = await this.#open(source);
    const object = await account.get(path).catch(ifGone);
    const found = object && (await this.#find(account, object.text, entry));
    if (!found) return undefined;
    const { text, etag } = object;
    return {
      now: davEntry(found, path, etag),
      change: async (change) => {
        refuseSeries(text);
        const changed = changeIcsObject(text, change, this.#context(account, change.invite));
        if (!changed) throwBadRequest('This entry cannot be changed here; read the calendar again.');
        const written = await account.put(path, changed, onlyVersion(etag));
        return { ...written, entry: await this.#readBack(account, path, changed, written.etag) };
      },
      remove: async (comment) => {
        refuseSeries(text);
        const deleted = await account.delete(path, onlyVersion(etag));
        return { ...deleted, entry: undefined, leftComment: comment ? true : undefined };
      },
      reply: async ({ answer, comment, wholeSeries, ...others }) => {
        others satisfies NothingElse;
        const context = this.#context(account);
        const isDate = isSeriesObject(text) && !wholeSeries;
        const answered = isDate
          ? await answerIcsDate(text, found, answer, context)
          : answerIcsInvitation(text, answer, context);
        if (!answered) throwBadRequest('This entry is no invitation to the person.');
        const written = await account.put(path, answered, onlyVersion(etag));
        const after = await this.#find(account, answered, found);
        const facts: EachField<Omit<Answered, 'entry'>> = {
          tellsOthers: written.tellsOthers,
          reach: isSeriesObject(text) ? (isDate ? 'date' : 'series') : undefined,
          leftComment: comment ? true : undefined,
        };
        if (after) return { entry: davEntry(after, path, written.etag), ...facts };
        if (answer === 'declined') return { entry: undefined, ...facts };
        throw new OstrelError(
          'unavailable',
          'The answer was sent, but the entry could not be read back; read the calendar again.',
        );
      },
    };
  }

  #open(source: CalendarSource): Promise<DavAccount> {
    return DavAccount.open(this.services, source, readDavState(this.parts.sources.state(source.id)));
  }

  #context({ state: { address: self } }: DavAccount, invited: readonly string[] = []): WriteContext {
    if (!self && invited.length > 0) {
      throwBadRequest("The account's e-mail address is not known, so invitations cannot be sent.");
    }
    return { now: this.services.clock.now(), zone: this.parts.zone(), self };
  }

  async #readBack(account: DavAccount, path: string, text: string, etag?: string): Promise<ProviderEntry> {
    const [entry] = await this.#read(account, text, anyTime);
    if (entry) return davEntry(entry, path, etag);
    throw new OstrelError('unavailable', 'The entry was saved, but could not be read back; read the calendar again.');
  }

  /** An occurrence of a series is looked for around the time that it was seen at. */
  async #find(
    account: DavAccount,
    text: string,
    { externalId, startAt, endAt }: Pick<CalendarEntry, 'externalId' | 'startAt' | 'endAt'>,
  ) {
    const window = isSeriesObject(text) ? { from: startAt - yearMs, to: endAt + yearMs } : anyTime;
    const entries = await this.#read(account, text, window);
    // Once it was answered by itself, the only known date of a series has an id of its own.
    const isAnswered = (entry: ProviderEntry) =>
      entry.startAt === startAt && entry.externalId.startsWith(`${externalId}#`);
    return entries.find((entry) => entry.externalId === externalId) ?? entries.find(isAnswered);
  }

  async #read({ state: { address: self } }: DavAccount, text: string, window: ReadWindow) {
    return (await icsOccurrences(text, { ...window, zone: this.parts.zone(), self })).occurrences;
  }
}

function ifGone(error: unknown): undefined {
  if (!(error instanceof OstrelError) || error.code !== 'not_found') throw error;
}

function refuseSeries(text: string): void {
  if (isSeriesObject(text)) throwBadRequest('This entry is part of a series; change it in the calendar app.');
}

/** An object of a calendar that touches the window. */
interface DavObject {
  path: string;
  etag?: string;
  text: string;
}

/** The entries of all the account's calendars. One that lies in two of them counts once. */
async function readCalendars(account: DavAccount, window: ReadWindow, zone: string) {
  const entries = new Map<string, ProviderEntry>();
  let unclear = 0;
  const { calendars, address: self } = account.state;
  const reading = { ...window, zone, self, budget: new RuleBudget() };
  let missing = 0;
  for (const calendar of calendars) {
    const objects = await readObjects(account, calendar, window);
    if (objects) unclear += await inTurns(addEntries(entries, objects, reading));
    else missing++;
  }
  // A server that knows none of them any more has moved or is set up anew: that deletes nothing here.
  if (missing === calendars.length) throw davError(404, 'The calendar');
  return { full: earliest([...entries.values()]), unclear };
}

/** Gives how many are unclear. */
function* addEntries(
  entries: Map<string, ProviderEntry>,
  objects: readonly DavObject[],
  window: OccurrenceWindow,
): Turns<number> {
  let allUnclear = 0;
  for (const { path, etag, text } of objects) {
    const { occurrences, unclear } = yield* occurrencesOf(text, window);
    allUnclear += unclear;
    for (const entry of occurrences) {
      if (!entries.has(entry.externalId)) entries.set(entry.externalId, davEntry(entry, path, etag));
    }
  }
  return allUnclear;
}

/** Nothing when the calendar is gone. */
async function readObjects(account: DavAccount, calendar: string, { from, to }: ReadWindow) {
  const answer = await account.send('REPORT', calendar, { depth: '1', body: eventsRequest(from, to) });
  if (answer.status === 404 || answer.status === 410) return undefined;
  if (answer.status !== 207) throw davError(answer.status, 'The calendar');
  return (await readMultistatus(answer.text)).flatMap(({ href, status = 200, prop }): DavObject[] => {
    // What the server failed to give is not gone.
    if (status >= 500) throw davError(status, 'The calendar');
    const url = davUrl(href, answer.url);
    const text = xmlText(prop, 'calendar-data');
    if (!url || url.href.length > maxName || !text || status >= 300) return [];
    return [{ path: pathOf(url), etag: xmlText(prop, 'getetag')?.slice(0, maxName), text }];
  });
}

/** Changing an entry takes the path of its object. */
function davEntry(entry: ProviderEntry, path: string, etag: string | undefined): ProviderEntry {
  return { ...entry, ...(etag && { etag }), meeting: { ...entry.meeting, ref: path } };
}
