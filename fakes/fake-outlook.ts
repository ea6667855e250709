import { createServer, type IncomingMessage } from 'node:http';
import { json } from 'node:stream/consumers';
import { asObject, asText, type JsonObject } from '../common/json.ts';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

interface StoredEvent extends JsonObject {
  id: string;
}

interface Answer {
  status?: number;
  body?: unknown;
}

/** How Outlook writes the part of a description that tells how to join. */
export const joinPart =
  '<div style="x"><span>________________________________________</span></div><div>Join here</div>';

/** The calendar of Microsoft Graph on loopback, with one account. */
export class FakeOutlook {
  readonly events = new Map<string, StoredEvent>();
  readonly requests: { line: string; body?: JsonObject }[] = [];
  /** Asked first; what it gives is answered instead. */
  intrude?: (request: { line: string; authorization?: string }) => Answer | undefined;
  pageSize = 200;
  url = '';

  readonly #server = createServer(async (request, response) => {
    const { status = 200, body } = await this.#answer(request);
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(body === undefined ? undefined : JSON.stringify(body));
  });

  /** Gives the variable that leads the runtime here. */
  async listen(): Promise<Record<string, string>> {
    this.url = `${await listenOnLoopback(this.#server)}/v1.0`;
    return { TAMSEL_MICROSOFT_GRAPH: this.url };
  }

  close(): void {
    closeAtOnce(this.#server);
  }

  /** Changes an event as the person's other devices do. */
  store(fields: JsonObject & { id: string }): StoredEvent {
    const event: StoredEvent = { isOrganizer: true, ...this.events.get(fields.id), ...fields };
    const html = asText(asObject(event.body).content);
    // An online meeting ends when its description loses the part on how to join.
    if (event.isOnlineMeeting && 'body' in fields && event.onlineMeeting && !html.includes(joinPart)) {
      Object.assign(event, { isOnlineMeeting: false, onlineMeeting: null });
    } else if (event.isOnlineMeeting && !event.onlineMeeting) {
      event.onlineMeeting = { joinUrl: 'https://teams.microsoft.com/l/meetup-join/new' };
      event.body = { contentType: 'html', content: `<p>${html}</p>${joinPart}` };
    }
    event.bodyPreview = asText(asObject(event.body).content)
      .replace(/<[^<>]*>/g, '')
      .slice(0, 255);
    this.events.set(event.id, event);
    return event;
  }

  async #answer(request: IncomingMessage): Promise<Answer> {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://here');
    const { authorization } = request.headers;
    const line = `${request.method} ${decodeURIComponent(pathname.replace('/v1.0', ''))}`;
    const body = request.method === 'POST' || request.method === 'PATCH' ? asObject(await json(request)) : undefined;
    this.requests.push({ line, body });
    const intruded = this.intrude?.({ line, authorization });
    if (intruded) return intruded;
    if (!authorization?.startsWith('Bearer access-')) return { status: 401, body: { error: { code: 'InvalidToken' } } };
    if (line === 'GET /me') return { body: { userPrincipalName: 'Dana@example.org' } };
    if (line === 'GET /me/calendar') return { body: { allowedOnlineMeetingProviders: ['teamsForBusiness'] } };
    if (line === 'GET /me/calendarView') return this.#view(searchParams);
    if (line === 'POST /me/calendar/getSchedule') return schedules(body?.schedules);
    if (line === 'POST /me/events')
      return { status: 201, body: this.store({ ...body, id: `made-${this.events.size}` }) };
    const [, method, id = '', action] = /^(\w+) \/me\/events\/([^/]+)(?:\/(\w+))?$/.exec(line) ?? [];
    const event = this.events.get(id);
    if (!event) return { status: 404, body: { error: { code: 'ErrorItemNotFound' } } };
    if (method === 'GET') return { body: event };
    if (method === 'PATCH') return { body: this.store({ ...body, id }) };
    if (method === 'DELETE' || action === 'cancel' || action === 'decline') this.events.delete(id);
    else this.store({ id, responseStatus: { response: action === 'accept' ? 'accepted' : 'tentativelyAccepted' } });
    return { status: 202 };
  }

  #view(query: URLSearchParams): Answer {
    const start = Number(query.get('$skip') ?? 0);
    const end = start + this.pageSize;
    const events = [...this.events.values()];
    const next = end < events.length ? { '@odata.nextLink': `${this.url}/me/calendarView?$skip=${end}` } : {};
    return { body: { value: events.slice(start, end), ...next } };
  }
}

/** Everybody is busy for the first hour of 1970, but of those whose addresses begin with "x" or "y" nothing is listed. */
function schedules(addresses: unknown): Answer {
  const item = {
    status: 'busy',
    start: { dateTime: '1970-01-01T00:00:00.0000000' },
    end: { dateTime: '1970-01-01T01:00:00.0000000' },
  };
  const value = (addresses as string[]).map((scheduleId) => {
    if (scheduleId.startsWith('x')) return { scheduleId, error: { responseCode: 'ErrorMailRecipientNotFound' } };
    if (scheduleId.startsWith('y')) return { scheduleId, availabilityView: '2' };
    return { scheduleId: scheduleId.toUpperCase(), scheduleItems: [item, { ...item, status: 'free' }] };
  });
  return { body: { value } };
}
