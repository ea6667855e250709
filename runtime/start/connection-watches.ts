import { watchCalendars } from '../calendar/sources/watch-calendars.ts';
import type { ConnectionKind, ConnectionWatch } from '../connectors/stopped/connection-watch.ts';
import { watchAccounts } from '../connectors/stopped/watch-accounts.ts';
import { watchApps } from '../connectors/stopped/watch-apps.ts';
import { watchBridges } from '../connectors/stopped/watch-bridges.ts';
import type { TelegramBridge } from '../connectors/telegram/telegram-bridge.ts';
import type { Services } from '../services.ts';

export function connectionWatches(services: Services, telegram: TelegramBridge) {
  const [apps, calendars] = [watchApps(services), watchCalendars(services)];
  return {
    mail: apps,
    http: apps,
    stdio: apps,
    ics: calendars,
    caldav: calendars,
    google: calendars,
    microsoft: calendars,
    telegram: watchBridges(services, telegram),
    account: watchAccounts(services),
  } satisfies Record<ConnectionKind, ConnectionWatch>;
}
