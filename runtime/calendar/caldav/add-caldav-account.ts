import { resolveSrv } from 'node:dns/promises';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { modelFetch } from '../../models/http/model-fetch.ts';
import type { Services } from '../../services.ts';
import type { CalendarSourceRepo } from '../sources/calendar-source-repo.ts';
import { storeSource } from '../sources/store-source.ts';
import { emailAddressOf } from '../who/email-address.ts';
import type { DavState } from './dav-account.ts';
import { davCandidates, mailDomain, presetServer } from './dav-candidates.ts';
import { CalDavClient } from './dav-client.ts';
import { discoverCalDav, type FoundAccount } from './discover-caldav.ts';

export interface CaldavAccount {
  address: string;
  /** The password itself, for the vault. */
  password: string;
  server?: string;
  user?: string;
  label?: string;
}

/** Finds the account's calendars and stores it. A failure stores nothing. */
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
    calendars: found.calendars.map(({ path }) => path),
    writeHref: found.writeHref,
  };
  return storeSource(
    services,
    sources,
    { label: `Calendar sign-in: ${host}`, kind: 'password', value: password, source: host },
    { ownerId, kind: 'caldav', label: given.label?.trim() || address, writable: true },
    { ...state },
  );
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
