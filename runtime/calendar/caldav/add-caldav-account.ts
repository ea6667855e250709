import { resolveSrv } from 'node:dns/promises';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { CalendarSource, CalendarSourceView } from '../../../common/records/calendar-source.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { Services } from '../../services.ts';
import type { CalendarSourceRepo } from '../sources/calendar-source-repo.ts';
import { storeSource } from '../sources/calendar-source-repo.ts';
import { notStored } from '../texts.ts';
import { emailAddressOf } from '../who/calendar-who.ts';
import { type DavState, keptCalendars, readDavState } from './dav-account.ts';
import { CalDavClient } from './dav-client.ts';
import {
  davCandidates,
  discoverCalDav,
  type FoundAccount,
  listCalendars,
  mailDomain,
  presetServer,
} from './discover-caldav.ts';

export interface CaldavAccount {
  address: string;
  /** The password itself, for the vault. */
  password: string;
  server?: string;
  user?: string;
  label?: string;
}

/** Finds the account's calendars and stores it; of one that is connected already, the password. A failure stores nothing. */
export async function addCaldavAccount(
  services: Services,
  sources: CalendarSourceRepo,
  given: CaldavAccount,
  ownerId: string,
): Promise<CalendarSource> {
  const address = given.address.trim() || throwBadRequest('Give the e-mail address of the account.');
  const password = given.password || throwBadRequest('Give the app password of the account.');
  const user = given.user?.trim() || address;
  const found = await findAccount(services, { address, user, password, server: given.server });
  const host = new URL(found.server).hostname;
  const state: DavState = {
    server: found.server,
    user,
    address: emailAddressOf(address) ?? found.address,
    home: found.home,
    ...keptCalendars(found.calendars, found.writeHref),
  };
  const known = sources
    .list(ownerId)
    .find((source) => source.kind === 'caldav' && isSame(sources.state(source.id), state));
  if (known) {
    await changePassword(services, known, password);
    return known;
  }
  return storeSource(
    services,
    sources,
    { label: `Calendar sign-in: ${host}`, kind: 'password', value: password, source: host },
    { ownerId, kind: 'caldav', label: given.label?.trim() || address, writable: true },
    { ...state },
  );
}

function isSame(known: JsonObject, { server, user }: DavState): boolean {
  return known.server === server && known.user === user;
}

/** Into the same secret. The server has to take it first. */
export async function changeCaldavPassword(
  services: Services,
  sources: CalendarSourceRepo,
  source: CalendarSource,
  password: string,
): Promise<void> {
  const { server, user, home, calendars } = readDavState(sources.state(source.id));
  const client = new CalDavClient(modelFetch(services.outside), { user, password, server });
  await listCalendars(client, new URL(home ?? calendars[0] ?? '/', server));
  await changePassword(services, source, password);
}

async function changePassword({ secrets }: Services, { secretId = '' }: CalendarSource, value: string): Promise<void> {
  if (!secrets.store.secret(secretId)) throw notStored('sign-in');
  await secrets.save({ id: secretId, value });
}

interface Login {
  address: string;
  user: string;
  password: string;
  server?: string;
}

async function findAccount({ outside }: Services, { address, server, ...login }: Login): Promise<FoundAccount> {
  const lookUp = outside.env.OSTREL_TEST_DATA ? async () => [] : resolveSrv;
  let failure: unknown;
  for await (const candidate of davCandidates({ address, server }, outside.addresses, lookUp)) {
    try {
      const client = new CalDavClient(modelFetch(outside), { ...login, server: candidate });
      const found = await discoverCalDav(client, candidate);
      if (found) return found;
    } catch (error) {
      // The right server, but a wrong user name or password.
      if (error instanceof OstrelError && error.code === 'forbidden') throw error;
      failure = error;
    }
  }
  if (failure && (server?.trim() || presetServer(mailDomain(address) ?? '', outside.addresses))) throw failure;
  throwBadRequest('Give the server address (for Nextcloud: https://cloud.example.com/remote.php/dav).');
}

/** A path may name the account, so others get this in its place. */
function idOf(path: string): string {
  return sha256Hex(path).slice(0, 12);
}

/** Nothing where there is no choice. */
export function calendarsToChoose(
  sources: CalendarSourceRepo,
  { id }: CalendarSource,
): CalendarSourceView['calendars'] {
  const { writable = {}, writeHref } = readDavState(sources.state(id));
  const calendars = Object.entries(writable).map(([path, name]) => ({
    id: idOf(path),
    name,
    takesNew: path === writeHref,
  }));
  return calendars.length > 1 ? calendars : undefined;
}

/** New appointments go there from now on. */
export function chooseCalendar(
  { clock }: Pick<Services, 'clock'>,
  sources: CalendarSourceRepo,
  { id }: CalendarSource,
  calendarId: string,
): void {
  const state = sources.state(id);
  const writeHref = Object.keys(readDavState(state).writable ?? {}).find((path) => idOf(path) === calendarId);
  if (!writeHref) throwBadRequest('The account has no such calendar to write to; read it again.');
  sources.setState(id, { ...state, writeHref }, clock.now());
}
