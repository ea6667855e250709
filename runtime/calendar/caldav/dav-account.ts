import type { EachField } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { Services } from '../../services.ts';
import { storedAccess } from '../texts.ts';
import { CalDavClient, type DavAnswer, type DavRequest, davError } from './dav-client.ts';
import { calendarToWrite, type DavCalendar, isAmong, listCalendars } from './discover-caldav.ts';

/** What is kept of a connected account. The password lies in the vault. */
export interface DavState {
  /** Scheme, host and port. */
  server: string;
  /** The login name. */
  user: string;
  /** The account's own e-mail address, in lower case. */
  address?: string;
  /** The path under which the calendars lie. An account of an earlier version has none. */
  home?: string;
  /** The paths of the calendars that are read. */
  calendars: string[];
  /** The path of the calendar that new entries go to. */
  writeHref?: string;
  /** The names of those that take entries, by their paths. */
  writable?: Record<string, string>;
  /** The server lets guests and hosts know of what is written. */
  tellsOthers?: boolean;
}

/** What became of an object that was written. */
interface DavWritten {
  etag?: string;
  tellsOthers: boolean;
}

export function readDavState({
  server,
  user,
  address,
  home,
  calendars,
  writeHref,
  writable,
  tellsOthers,
}: JsonObject): DavState {
  return {
    server: asText(server),
    user: asText(user),
    address: asText(address) || undefined,
    calendars: Array.isArray(calendars) ? calendars.map(asText).filter(Boolean) : [],
    home: asText(home) || undefined,
    writeHref: asText(writeHref) || undefined,
    writable: isPlainObject(writable)
      ? Object.fromEntries(Object.entries(writable).map(([path, name]) => [path, asText(name)]))
      : undefined,
    tellsOthers: typeof tellsOthers === 'boolean' ? tellsOthers : undefined,
  } satisfies EachField<DavState>;
}

/** A connected account while it is spoken to. Objects are named by their paths. */
export class DavAccount {
  private constructor(
    readonly state: DavState,
    private readonly client: CalDavClient,
  ) {}

  static async open(services: Services, { secretId }: CalendarSource, state: DavState): Promise<DavAccount> {
    const { server, user } = state;
    if (!server || !user || !secretId) {
      throw new OstrelError('not_found', 'The CalDAV account is incomplete. Remove the calendar and add it again.');
    }
    const password = await storedAccess(services, secretId, 'sign-in', new URL(server).hostname);
    return new DavAccount(state, new CalDavClient(modelFetch(services.outside), { user, password, server }));
  }

  /**
   * With the calendars that the account has now: one may have been made since. A server that names none of the known ones
   * may be set up anew, so they are still asked for.
   */
  async lookAgain(): Promise<DavAccount> {
    const { server, calendars, home = calendars[0]?.replace(/[^/]+\/?$/, '') ?? '/', writeHref } = this.state;
    const listed = (await listCalendars(this.client, new URL(home, server)).catch(ifServerFails)) ?? [];
    if (!listed.some(({ path }) => calendars.includes(path))) return this;
    const tellsOthers = await this.#tellsOthers(home);
    return new DavAccount(
      { ...this.state, home, tellsOthers, ...keptCalendars(listed, stillChosen(listed, writeHref)) },
      this.client,
    );
  }

  send(method: string, path: string, request?: DavRequest): Promise<DavAnswer> {
    return this.client.send(method, new URL(path, this.state.server).href, request);
  }

  async get(path: string): Promise<DavAnswer> {
    const answer = await this.send('GET', path, { headers: { accept: 'text/calendar' } });
    if (answer.status !== 200) throw davError(answer.status, 'The entry');
    return answer;
  }

  /** `only` names the version to replace, or that there must be none. */
  async put(path: string, text: string, only: Record<string, string>): Promise<DavWritten> {
    const headers = { 'content-type': 'text/calendar; charset=utf-8', ...only };
    const tellsOthers = await this.#tellsOthers(path);
    const { etag } = checkWrite(await this.send('PUT', path, { body: text, headers }));
    return { etag, tellsOthers };
  }

  /** What is gone already counts as deleted. */
  async delete(path: string, only: Record<string, string>): Promise<DavWritten> {
    const tellsOthers = await this.#tellsOthers(path);
    const answer = await this.send('DELETE', path, { headers: only });
    if (answer.status !== 404 && answer.status !== 410) checkWrite(answer);
    return { tellsOthers };
  }

  /** Only a server that says so sends invitations, changes and answers on. */
  async #tellsOthers(path: string): Promise<boolean> {
    const folder = path.slice(0, path.lastIndexOf('/') + 1);
    const { speaks = '' } = await this.send('OPTIONS', folder).catch((): Partial<DavAnswer> => ({}));
    return /\bcalendar-auto-schedule\b/i.test(speaks);
  }
}

/** The known calendars may be read all the same. */
function ifServerFails(error: unknown): undefined {
  if (!(error instanceof OstrelError) || !(error.cause instanceof HttpFailure)) throw error;
}

/** Once it is gone, only a sole other one takes its place: of several, the person says which. */
function stillChosen(found: readonly DavCalendar[], chosen: string | undefined): string | undefined {
  const writable = found.filter((calendar) => calendar.writable);
  const [sole, ...others] = writable;
  return sole && (others.length === 0 || isAmong(writable, chosen)) ? calendarToWrite(found, chosen) : chosen;
}

/** What is kept of the calendars that were found. `writeHref` takes the new entries. */
export function keptCalendars(
  found: readonly DavCalendar[],
  writeHref: string | undefined,
): Pick<DavState, 'calendars' | 'writeHref' | 'writable'> {
  const writable = found.filter((calendar) => calendar.writable);
  return {
    calendars: found.map(({ path }) => path),
    writeHref,
    writable: Object.fromEntries(writable.map(({ path, name }) => [path, firstChars(name, 80) || path])),
  };
}

function checkWrite(answer: DavAnswer): DavAnswer {
  const { status } = answer;
  if (status >= 200 && status < 300) return answer;
  if (status !== 403) throw davError(status, 'The entry');
  throw new OstrelError('forbidden', 'The calendar server does not let Tamsel change this calendar.');
}

/** The path of a stored entry's object. */
export function pathOfEntry({ meeting }: CalendarEntry): string {
  const ref = meeting?.ref ?? '';
  return /^\/(?!\/)/.test(ref) ? ref : throwBadRequest('This entry cannot be changed here; read the calendar again.');
}

export function onlyVersion(etag: string | undefined): Record<string, string> {
  return etag ? { 'if-match': etag } : {};
}
