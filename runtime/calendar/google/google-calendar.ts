import { dropUndefined } from '../../../common/columns.ts';
import { calendarKinds } from '../../../common/connectors/calendar-kinds.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asNumber, asText, type JsonObject } from '../../../common/json.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { weekMs } from '../../../common/time/durations.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import type { Services } from '../../services.ts';
import type {
  CalendarProvider,
  HeldEntry,
  ProviderEntry,
  ReadResult,
  ReadWindow,
  Written,
} from '../calendar-provider.ts';
import type { MeetingInput } from '../meetings/meeting.ts';
import { googleClients } from '../sign-in/client-choice.ts';
import { LoopbackConsent } from '../sign-in/loopback-consent.ts';
import { revokeToken } from '../sign-in/oauth-tokens.ts';
import { googleSignIn, type OAuthPreset } from '../sign-in/presets.ts';
import type { ProviderParts } from '../sources/provider-parts.ts';
import { overlaps } from '../store/busy.ts';
import { GoogleCalendarApi, primaryCalendar } from './google-calendar-api.ts';
import type { GoogleEvent } from './google-event.ts';
import { answeredFields, changedEventFields, googleEntry, newEventFields } from './google-event.ts';

/** Guests hear of a change, and a Meet link may be asked for. */
const writeQuery = { sendUpdates: 'all', conferenceDataVersion: '1' };

/** The primary calendars of the person's Google accounts. */
export class GoogleCalendar implements CalendarProvider {
  readonly consent: LoopbackConsent;
  readonly #preset: OAuthPreset;

  constructor(
    private readonly services: Services,
    private readonly parts: ProviderParts,
  ) {
    this.#preset = googleSignIn(services.outside.addresses);
    this.consent = new LoopbackConsent(services, parts, {
      preset: this.#preset,
      clients: googleClients(services),
      describe: async (token) => {
        const api = new GoogleCalendarApi(services.outside.addresses.googleCalendar, async () => token);
        return { state: dropUndefined<JsonObject>({ address: await api.address() }) };
      },
    });
  }

  api({ id, secretId = '' }: CalendarSource): GoogleCalendarApi {
    const { googleCalendar } = this.services.outside.addresses;
    return new GoogleCalendarApi(googleCalendar, (force) => this.consent.tokens.access(id, secretId, force));
  }

  /** Whether it may make a calendar of its own there. */
  canWriteScope(source: CalendarSource): boolean {
    return this.#mayDo(source, 'calendar.app.created');
  }

  async read(source: CalendarSource, window: ReadWindow, zone: string): Promise<ReadResult> {
    if (this.cannotRead(source)) return { upserts: [], removals: [] };
    return (await this.#readChanges(source, window, zone)) ?? this.#readAll(source, window, zone);
  }

  cannotRead(source: CalendarSource): string | undefined {
    if (this.#mayDo(source, 'calendar.events.readonly')) return undefined;
    return 'Google Calendar was connected without permission to read events. Connect it again to allow it.';
  }

  cannotWrite(source: CalendarSource): string | undefined {
    if (this.#mayDo(source, 'calendar.events.owned')) return undefined;
    return 'Google Calendar was connected without permission to write events. Connect it again to allow it.';
  }

  async put(source: CalendarSource, meeting: MeetingInput): Promise<Written<ProviderEntry>> {
    const fields = newEventFields(meeting, this.parts.zone());
    return this.#written(await this.api(source).insertEvent(primaryCalendar, fields, writeQuery));
  }

  async hold(source: CalendarSource, entry: CalendarEntry): Promise<HeldEntry | undefined> {
    const [api, id] = [this.api(source), remoteId(entry)];
    const event = await api.getEvent(primaryCalendar, id).catch(ifGone);
    const now = event && googleEntry(event, this.parts.zone());
    if (!now) return undefined;
    const patch = (fields: object, { id: patched = id, etag } = event) =>
      api.patchEvent(primaryCalendar, patched, { ...fields }, writeQuery, etag).catch(ifChanged);
    const reach = event.recurringEventId ? 'date' : undefined;
    return {
      now,
      change: async (change) => {
        const changed = await patch(changedEventFields(event, change, this.parts.zone()));
        return { ...this.#written(changed), reach };
      },
      remove: async (comment) => {
        await api.deleteEvent(primaryCalendar, id, { sendUpdates: 'all' }, event.etag).catch(ifChanged);
        return { entry: undefined, tellsOthers: true, leftComment: comment ? true : undefined, reach };
      },
      reply: async ({ answer, comment, wholeSeries, ...others }) => {
        others satisfies NothingElse;
        const { recurringEventId: seriesId } = event;
        const series = wholeSeries && seriesId ? await api.getEvent(primaryCalendar, seriesId) : undefined;
        const patched = await patch(answeredFields(series ?? event, answer, comment), series);
        const answered = series ? 'series' : reach;
        // What the person declined leaves their calendar.
        if (answer === 'declined') return { entry: undefined, tellsOthers: true, reach: answered };
        return { ...this.#written(series ? await api.getEvent(primaryCalendar, id) : patched), reach: answered };
      },
    };
  }

  async disconnect({ id, secretId }: CalendarSource): Promise<void> {
    const { tokens } = this.consent;
    tokens.forget(id);
    const token = secretId && (await tokens.refreshToken(secretId));
    if (token) void revokeToken(this.#preset, token);
  }

  /** What changed since the last read; nothing when that can't be told. */
  async #readChanges(source: CalendarSource, { from, to }: ReadWindow, zone: string): Promise<ReadResult | undefined> {
    const { sources, entries } = this.parts;
    const { id, syncToken } = source;
    const state = sources.state(id);
    const horizon = asNumber(state.horizon) ?? 0;
    // In another zone, whole days begin and end at other times.
    if (!syncToken || horizon < to || state.zone !== zone) return undefined;
    const list = await this.api(source)
      .listEvents(primaryCalendar, {}, syncToken)
      .catch((error) => {
        if (error instanceof HttpFailure && error.status === 410) return undefined;
        throw error;
      });
    if (!list) return undefined;
    const upserts: ProviderEntry[] = [];
    const past = entries.bySource(id).filter(({ endAt }) => endAt <= from);
    const removals = past.flatMap(({ externalId }) => externalId ?? []);
    for (const item of list.items) {
      const entry = googleEntry(item, zone);
      if (entry && overlaps(entry, { startAt: from, endAt: horizon })) upserts.push(entry);
      else if (item.id) removals.push(item.id);
    }
    const keep = () => {
      if (list.nextSyncToken) sources.patch(id, { syncToken: list.nextSyncToken });
    };
    return { upserts, removals, keep };
  }

  async #readAll(source: CalendarSource, { from, to }: ReadWindow, zone: string): Promise<ReadResult> {
    const { sources } = this.parts;
    const { id } = source;
    const horizon = to + weekMs;
    const query = { timeMin: new Date(from).toISOString(), singleEvents: 'true' };
    const list = await this.api(source).listEvents(primaryCalendar, query);
    const entries = list.items
      .flatMap((item) => googleEntry(item, zone) ?? [])
      .filter((entry) => overlaps(entry, { startAt: from, endAt: horizon }));
    const keep = () => {
      const isUnnamed = list.summary && sources.get(id)?.label === calendarKinds.google.name;
      sources.patch(id, {
        syncToken: list.nextSyncToken ?? null,
        ...(isUnnamed && { label: firstChars(list.summary ?? '', 80) }),
      });
      sources.setState(id, { ...sources.state(id), horizon, zone }, this.services.clock.now());
    };
    // What an unfinished list lacks may still be there.
    return list.complete ? { full: entries, keep } : { upserts: entries, removals: [], keep };
  }

  #written(event: GoogleEvent): Written<ProviderEntry> {
    const entry = googleEntry(event, this.parts.zone());
    if (!entry) throw new OstrelError('unknown_effect', 'Google Calendar did not return the entry.');
    return { entry, tellsOthers: true };
  }

  /** A sign-in that did not say what was granted counts as whole. */
  #mayDo({ id }: CalendarSource, scope: string): boolean {
    const { scopes } = this.parts.sources.state(id);
    return !Array.isArray(scopes) || scopes.some((granted) => asText(granted).endsWith(`/${scope}`));
  }
}

function remoteId({ externalId }: CalendarEntry): string {
  if (!externalId) throw new OstrelError('not_found', 'This entry is not in the Google calendar.');
  return externalId;
}

function ifGone(error: unknown): undefined {
  if (!(error instanceof HttpFailure) || (error.status !== 404 && error.status !== 410)) throw error;
}

function ifChanged(error: unknown): never {
  if (!(error instanceof HttpFailure) || error.status !== 412) throw error;
  throw new OstrelError('conflict', 'The entry changed meanwhile; read the calendar again.');
}
