import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { HttpFailure, UnreadableAnswer } from '../../net/outgoing/http-json.ts';
import type { BlocksApi } from '../blocks/google-block-writer.ts';
import { jsonRequest } from '../sign-in/json-request.ts';
import { emailAddressOf } from '../who/calendar-who.ts';
import type { GoogleEvent } from './google-event.ts';

type Query = Record<string, string>;

interface EventList {
  items: GoogleEvent[];
  /** Where the next listing goes on. */
  nextSyncToken?: string;
  /** The calendar's name. */
  summary?: string;
  /** False when there were more pages than are read. */
  complete: boolean;
}

const who = 'Google Calendar';
const maxPages = 40;
const pageSize = '2500';

/** The person's own calendar. */
export const primaryCalendar = 'primary';

export class GoogleCalendarApi implements BlocksApi {
  constructor(
    private readonly base: string,
    /** An access token; with `force` a new one. */
    private readonly token: (force: boolean) => Promise<string>,
  ) {}

  /** With a sync token, what changed since it was given; of the query, only `singleEvents` counts then. */
  async listEvents(calendarId: string, query: Query, syncToken?: string): Promise<EventList> {
    const asked = syncToken ? { syncToken, singleEvents: query.singleEvents ?? 'true' } : query;
    const items: GoogleEvent[] = [];
    let summary: string | undefined;
    let pageToken: string | undefined;
    for (let page = 0; page < maxPages; page++) {
      const answer = asObject(
        await this.#call('GET', eventsPath(calendarId), {
          query: { maxResults: pageSize, ...asked, ...(pageToken && { pageToken }) },
        }),
      );
      // Taken for an empty list, a broken answer would delete every appointment.
      if (!Array.isArray(answer.items) && answer.kind !== 'calendar#events') throw new UnreadableAnswer(who);
      items.push(...asObjects(answer.items));
      summary ??= asText(answer.summary) || undefined;
      pageToken = asText(answer.nextPageToken) || undefined;
      if (!pageToken)
        return { items, summary, nextSyncToken: asText(answer.nextSyncToken) || undefined, complete: true };
    }
    return { items, summary, complete: false };
  }

  /** The account's, as its own entries name it. */
  async address(): Promise<string | undefined> {
    const query = { maxResults: '250', fields: 'summary,items/organizer' };
    const asked = this.#call('GET', eventsPath(primaryCalendar), { query });
    // The person may have allowed no reading.
    const { summary, items } = asObject(await asked.catch(onStatus(403, async () => undefined)));
    const hosts = asObjects(items).map(({ organizer }) => asObject(organizer));
    const own = hosts.find(({ self, email }) => self === true && email);
    return emailAddressOf(asText(own?.email ?? summary));
  }

  async createCalendar(summary: string, timeZone: string): Promise<string> {
    const { id } = asObject(await this.#call('POST', '/calendars', { json: { summary, timeZone } }));
    if (typeof id !== 'string' || !id) throw new HttpFailure(502, 'no_calendar_id');
    return id;
  }

  async putEvent(calendarId: string, eventId: string, event: GoogleEvent): Promise<void> {
    const json = { ...event, status: 'confirmed' };
    const replace = () => this.#call('PUT', eventsPath(calendarId, eventId), { json });
    const make = () => this.#call('POST', eventsPath(calendarId), { json: { ...event, id: eventId } });
    // Another PC may make it in between.
    await replace().catch(onStatus(404, make)).catch(onStatus(409, replace));
  }

  async insertEvent(calendarId: string, event: JsonObject, query: Query): Promise<GoogleEvent> {
    return asObject(await this.#call('POST', eventsPath(calendarId), { json: event, query }));
  }

  /** Changes what `fields` names; null clears. With an etag, only that version. */
  async patchEvent(
    calendarId: string,
    eventId: string,
    fields: JsonObject,
    query: Query,
    etag?: string,
  ): Promise<GoogleEvent> {
    const headers = onlyVersion(etag);
    return asObject(await this.#call('PATCH', eventsPath(calendarId, eventId), { json: fields, query, headers }));
  }

  async getEvent(calendarId: string, eventId: string): Promise<GoogleEvent> {
    return asObject(await this.#call('GET', eventsPath(calendarId, eventId)));
  }

  /** With an etag, only that version. */
  async deleteEvent(calendarId: string, eventId: string, query: Query = {}, etag?: string): Promise<void> {
    const headers = onlyVersion(etag);
    await this.#call('DELETE', eventsPath(calendarId, eventId), { query, headers }).catch((error) => {
      if (!(error instanceof HttpFailure) || (error.status !== 404 && error.status !== 410)) throw error;
    });
  }

  async #call(
    method: string,
    path: string,
    { query = {}, headers, json }: { query?: Query; headers?: Query; json?: JsonObject } = {},
  ): Promise<unknown> {
    const url = `${this.base}${path}${Object.keys(query).length > 0 ? `?${new URLSearchParams(query)}` : ''}`;
    const ask = async (force: boolean) => {
      const authorization = `Bearer ${await this.token(force)}`;
      return jsonRequest(url, { method, json, headers: { ...headers, authorization } }, who);
    };
    try {
      return await ask(false);
    } catch (error) {
      if (error instanceof HttpFailure && error.status === 401) return ask(true);
      throw error;
    }
  }
}

function eventsPath(calendarId: string, eventId?: string): string {
  const events = `/calendars/${encodeURIComponent(calendarId)}/events`;
  return eventId === undefined ? events : `${events}/${encodeURIComponent(eventId)}`;
}

function onlyVersion(etag: string | undefined): Query {
  return etag ? { 'if-match': etag } : {};
}

function onStatus(status: number, otherwise: () => Promise<unknown>) {
  return (error: unknown) => {
    if (error instanceof HttpFailure && error.status === status) return otherwise();
    throw error;
  };
}
