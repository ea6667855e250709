import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { modelFetch } from '../../models/http/model-fetch.ts';
import type { Services } from '../../services.ts';
import { CalDavClient, type DavAnswer, type DavRequest, davError } from './dav-client.ts';

/** What is kept of a connected account. The password lies in the vault. */
export interface DavState {
  /** Scheme, host and port. */
  server: string;
  /** The login name. */
  user: string;
  /** The account's own e-mail address, in lower case. */
  address?: string;
  /** The paths of the calendars that are read. */
  calendars: string[];
  /** The path of the calendar that new entries go to. */
  writeHref?: string;
}

export function readDavState({ server, user, address, calendars, writeHref }: JsonObject): DavState {
  return {
    server: asText(server),
    user: asText(user),
    address: asText(address) || undefined,
    calendars: Array.isArray(calendars) ? calendars.map(asText).filter(Boolean) : [],
    writeHref: asText(writeHref) || undefined,
  };
}

/** A connected account while it is spoken to. Objects are named by their paths. */
export class DavAccount {
  private constructor(
    readonly state: DavState,
    private readonly client: CalDavClient,
  ) {}

  static async open(
    { secrets, outside }: Services,
    { secretId }: CalendarSource,
    state: DavState,
  ): Promise<DavAccount> {
    const { server, user } = state;
    if (!server || !user || !secretId) {
      throw new OstrelError('not_found', 'The CalDAV account is incomplete. Remove the calendar and add it again.');
    }
    const password = await secrets.use(secretId, 'system', new URL(server).hostname).catch(() => {
      throw new OstrelError(
        'not_found',
        'The calendar sign-in is no longer stored. Remove the calendar and add it again.',
      );
    });
    return new DavAccount(state, new CalDavClient(modelFetch(outside), { user, password, server }));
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
  async put(path: string, text: string, only: Record<string, string>): Promise<DavAnswer> {
    const headers = { 'content-type': 'text/calendar; charset=utf-8', ...only };
    return checkWrite(await this.send('PUT', path, { body: text, headers }));
  }

  /** What is gone already counts as deleted. */
  async delete(path: string, only: Record<string, string>): Promise<void> {
    const answer = await this.send('DELETE', path, { headers: only });
    if (answer.status !== 404 && answer.status !== 410) checkWrite(answer);
  }
}

function checkWrite(answer: DavAnswer): DavAnswer {
  const { status } = answer;
  if (status >= 200 && status < 300) return answer;
  if (status !== 401 && status !== 403) throw davError(status, 'The entry');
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
