import { OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { HttpFailure, UnreadableAnswer } from '../../net/outgoing/http-json.ts';
import { jsonRequest } from '../sign-in/json-request.ts';
import { signInExpired } from '../texts.ts';
import { type GraphEvent, graphDateTime, graphEventFields } from './graph-event.ts';

interface GraphRequest {
  method?: string;
  json?: JsonObject;
  headers?: Record<string, string>;
  /** A status that counts as an empty answer. */
  allowed?: number;
}

const who = 'Outlook';
const maxPages = 40;
const scheduleMinutes = 30;
/** All times come in UTC, and texts without HTML. */
const prefer = 'outlook.timezone="UTC", outlook.body-content-type="text"';

export class GraphCalendarApi {
  constructor(
    private readonly base: string,
    /** An access token; with `force` a new one. */
    private readonly token: (force: boolean) => Promise<string>,
  ) {}

  async me(): Promise<JsonObject> {
    return asObject(await this.#call('/me?$select=mail,userPrincipalName'));
  }

  async calendar(): Promise<JsonObject> {
    return asObject(
      await this.#call('/me/calendar?$select=defaultOnlineMeetingProvider,allowedOnlineMeetingProviders'),
    );
  }

  /** What touches the time between two instants, each occurrence of a series by itself. */
  async view(from: number, to: number): Promise<GraphEvent[]> {
    const query = new URLSearchParams({
      startDateTime: new Date(from).toISOString(),
      endDateTime: new Date(to).toISOString(),
      $top: '200',
      $select: graphEventFields,
      $orderby: 'start/dateTime',
    });
    const events: GraphEvent[] = [];
    let next = `/me/calendarView?${query}`;
    for (let page = 0; next && page < maxPages; page++) {
      const answer = asObject(await this.#call(next));
      const link = asText(answer['@odata.nextLink']);
      // Taken for a whole list, a broken one would delete what it lacks. And the token goes to Outlook alone.
      if (!Array.isArray(answer.value) || (link && !link.startsWith(`${this.base}/`))) throw new UnreadableAnswer(who);
      events.push(...asObjects(answer.value));
      next = link.slice(this.base.length);
    }
    return events;
  }

  async get(id: string): Promise<GraphEvent> {
    return asObject(await this.#call(`${eventPath(id)}?$select=${graphEventFields}`));
  }

  /** With the whole description, in HTML. */
  async getBody(id: string): Promise<string> {
    const headers = { prefer: 'outlook.body-content-type="html"' };
    const { body } = asObject(await this.#call(`${eventPath(id)}?$select=body`, { headers }));
    return asText(asObject(body).content);
  }

  async create(event: JsonObject): Promise<GraphEvent> {
    return asObject(await this.#call('/me/events', { json: event }));
  }

  /** Changes what `fields` names. */
  async change(id: string, fields: JsonObject): Promise<void> {
    await this.#call(eventPath(id), { method: 'PATCH', json: fields });
  }

  async remove(id: string): Promise<void> {
    await this.#call(eventPath(id), { method: 'DELETE', allowed: 404 });
  }

  /** Tells the guests why. */
  async cancel(id: string, comment: string): Promise<void> {
    await this.#call(`${eventPath(id)}/cancel`, { json: { comment }, allowed: 404 });
  }

  async respond(id: string, action: 'accept' | 'tentativelyAccept' | 'decline', comment?: string): Promise<void> {
    await this.#call(`${eventPath(id)}/${action}`, { json: { sendResponse: true, comment } });
  }

  async schedule(schedules: readonly string[], from: number, to: number): Promise<JsonObject[]> {
    const timeOf = (at: number) => ({ dateTime: graphDateTime(at), timeZone: 'UTC' });
    const json = { schedules, startTime: timeOf(from), endTime: timeOf(to), availabilityViewInterval: scheduleMinutes };
    return asObjects(asObject(await this.#call('/me/calendar/getSchedule', { json })).value);
  }

  async #call(path: string, { method, json, headers, allowed }: GraphRequest = {}): Promise<unknown> {
    const ask = async (force: boolean) => {
      const authorization = `Bearer ${await this.token(force)}`;
      return jsonRequest(this.base + path, { method, json, headers: { prefer, ...headers, authorization } }, who);
    };
    try {
      return await ask(false).catch((error) => {
        if (error instanceof HttpFailure && error.status === 401) return ask(true);
        throw error;
      });
    } catch (error) {
      if (!(error instanceof HttpFailure)) throw error;
      if (error.status === 401) throw signInExpired('microsoft');
      if (error.status === allowed) return undefined;
      throw graphError(error.status);
    }
  }
}

function eventPath(id: string): string {
  return `/me/events/${encodeURIComponent(id)}`;
}

function graphError(status: number): OstrelError {
  if (status === 403) return new OstrelError('forbidden', 'Outlook did not allow this (HTTP 403).');
  if (status === 404) return new OstrelError('not_found', 'That entry is not in the Outlook calendar any more.');
  if (status === 412) return new OstrelError('conflict', 'The entry changed meanwhile; read the calendar again.');
  if (status === 429) return new OstrelError('rate_limited', 'Outlook is busy. Try again in a moment.');
  return new OstrelError('unavailable', `Outlook answered with HTTP ${status}.`, { cause: new HttpFailure(status) });
}
