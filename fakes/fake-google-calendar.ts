import { createServer, type IncomingMessage } from 'node:http';
import { json } from 'node:stream/consumers';
import { asObject, isPlainObject, type JsonObject } from '../common/json.ts';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

interface StoredEvent extends JsonObject {
  id: string;
  /** When it last changed, counted in changes of the whole service. */
  changed: number;
}

interface Answer {
  status?: number;
  body?: unknown;
}

/** Google Calendar on loopback, with one account. Its calendars hold single events, as `singleEvents` lists them. */
export class FakeGoogleCalendar {
  readonly calendars = new Map([['primary', new Map<string, StoredEvent>()]]);
  /** Each request's method and path, with what it sent. */
  readonly requests: { line: string; query: Record<string, string>; body?: JsonObject }[] = [];
  /** Asked first; what it gives is answered instead. */
  intrude?: (request: { line: string; authorization?: string }) => Answer | undefined;
  pageSize = 2500;
  #changes = 0;

  readonly #server = createServer(async (request, response) => {
    const { status = 200, body } = await this.#answer(request);
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(typeof body === 'string' ? body : JSON.stringify(body));
  });

  /** Gives the variable that leads the runtime here. */
  async listen(): Promise<Record<string, string>> {
    return { TAMSEL_GOOGLE_CALENDAR: `${await listenOnLoopback(this.#server)}/calendar/v3` };
  }

  close(): void {
    closeAtOnce(this.#server);
  }

  /** Changes an event as the person's other devices do. */
  store(fields: JsonObject & { id: string }, calendarId = 'primary'): StoredEvent {
    const changed = ++this.#changes;
    const event = { status: 'confirmed', organizer: { self: true }, ...fields, changed, etag: `"${changed}"` };
    this.calendars.get(calendarId)?.set(fields.id, event);
    return event;
  }

  event(id: string): StoredEvent | undefined {
    return this.calendars.get('primary')?.get(id);
  }

  async #answer(request: IncomingMessage): Promise<Answer> {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://here');
    const { authorization, 'if-match': version } = request.headers;
    const line = `${request.method} ${decodeURIComponent(pathname.replace('/calendar/v3', ''))}`;
    const body = request.method === 'GET' || request.method === 'DELETE' ? undefined : asObject(await json(request));
    this.requests.push({ line, query: Object.fromEntries(searchParams), body });
    const intruded = this.intrude?.({ line, authorization });
    if (intruded) return intruded;
    if (!authorization?.startsWith('Bearer access-')) return failure(401, 'authError');
    if (line === 'POST /calendars') {
      const id = `calendar-${this.calendars.size}`;
      this.calendars.set(id, new Map());
      return { body: { id, ...body } };
    }
    const [, method = '', calendarId = '', eventId] =
      /^(\w+) \/calendars\/([^/]+)\/events(?:\/(.+))?$/.exec(line) ?? [];
    const events = this.calendars.get(calendarId);
    if (!events) return failure(404, 'notFound');
    if (!eventId && method === 'GET') return this.#list(events, searchParams);
    if (!eventId) return events.has(String(body?.id)) ? failure(409, 'duplicate') : this.#write(calendarId, body);
    const event = events.get(eventId);
    if (!event || (event.status === 'cancelled' && method === 'DELETE')) return failure(event ? 410 : 404, 'gone');
    if (version && version !== event.etag) return failure(412, 'conditionNotMet');
    if (method === 'GET') return { body: event };
    if (method === 'DELETE')
      return { status: 204, body: this.store({ ...event, status: 'cancelled' }, calendarId) && '' };
    return this.#write(calendarId, method === 'PUT' ? { id: eventId, ...body } : merged(event, body));
  }

  #write(calendarId: string, fields: JsonObject = {}): Answer {
    const { start, end, conferenceData } = fields;
    if ([start, end].some((time) => Boolean(asObject(time).date) === Boolean(asObject(time).dateTime))) {
      return failure(400, 'invalid');
    }
    const asksForLink = 'createRequest' in asObject(conferenceData);
    const link = { entryPoints: [{ entryPointType: 'video', uri: 'https://meet.google.com/new-link' }] };
    const id = String(fields.id ?? `made-${this.#changes}`);
    return { body: this.store({ ...fields, id, conferenceData: asksForLink ? link : conferenceData }, calendarId) };
  }

  #list(events: Map<string, StoredEvent>, query: URLSearchParams): Answer {
    const token = query.get('syncToken');
    const since = token === null ? 0 : Number(token.replace('sync-', ''));
    if (Number.isNaN(since)) return failure(410, 'fullSyncRequired');
    const own = query.get('privateExtendedProperty')?.split('=') ?? [];
    const found = [...events.values()].filter(
      (event) =>
        event.changed > since &&
        (token !== null || event.status !== 'cancelled') &&
        (!own[0] || asObject(asObject(event.extendedProperties).private)[own[0]] === own[1]),
    );
    const start = Number(query.get('pageToken') ?? 0);
    const end = start + this.pageSize;
    const more = end < found.length ? { nextPageToken: String(end) } : { nextSyncToken: `sync-${this.#changes}` };
    return { body: { kind: 'calendar#events', summary: 'dana@example.org', items: found.slice(start, end), ...more } };
  }
}

function failure(status: number, reason: string): Answer {
  return { status, body: { error: { code: status, errors: [{ reason }] } } };
}

/** Null clears a field, and an object keeps the fields that it is not told. */
function merged(before: JsonObject, fields: JsonObject = {}): JsonObject {
  const after = { ...before };
  for (const [name, value] of Object.entries(fields)) {
    if (value === null) delete after[name];
    else after[name] = isPlainObject(value) ? merged(asObject(before[name]), value) : value;
  }
  return after;
}
