import { expect, onTestFinished, vi } from 'vitest';
import type { SignInKind } from '../../../common/connectors/calendar-kinds.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import { FakeCalendarSignIn } from '../../../fakes/fake-calendar-sign-in.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { Environment } from '../../outside/addresses.ts';
import { entryVersion, type SeenEntry } from '../meetings/seen-entry.ts';

/** The entry as it stands here. */
export function asSeen(entry: CalendarEntry | undefined): SeenEntry {
  return entry ? { id: entry.id, version: entryVersion(entry) } : expect.fail('No entry');
}

interface FakeService {
  listen(): Promise<Record<string, string>>;
  close(): void;
}

/** The runtime's services with the person signed in at a fake Google or Microsoft, whose calendar was read once. */
export async function signedIn(kind: SignInKind, service: FakeService) {
  const signIn = new FakeCalendarSignIn();
  onTestFinished(() => {
    signIn.close();
    service.close();
  });
  const app: Environment = { OSTREL_GOOGLE_CLIENT_ID: 'app', OSTREL_MICROSOFT_CLIENT_ID: 'app' };
  const services = await testServices({}, { ...(await signIn.listen()), ...(await service.listen()), ...app });
  services.settings.update({ profile: { timezone: 'Europe/Berlin' } });
  const { calendarSources } = services;
  const { authUrl } = await calendarSources.signIns[kind].connect();
  await fetch(authUrl);
  const source = () => calendarSources.list('human')[0];
  await vi.waitFor(() => {
    if (!source()?.lastSyncAt) throw new Error(`not read yet: ${source()?.error}`);
  }, 20_000);
  const sync = async () => {
    services.clock.advance(60_000);
    return (await calendarSources.sync(undefined))[0];
  };
  const entries = () => services.calendar.repo.appointments('human', 0, Number.MAX_SAFE_INTEGER);
  return { services, calendarSources, signIn, source, sync, entries };
}
