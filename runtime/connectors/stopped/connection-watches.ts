import type { Services } from '../../services.ts';
import type { TelegramBridge } from '../telegram/telegram-bridge.ts';
import type { ConnectionKind, ConnectionWatch } from './connection-watch.ts';
import { watchAccounts } from './watch-accounts.ts';
import { watchApps } from './watch-apps.ts';
import { watchBridges } from './watch-bridges.ts';
import { watchCalendars } from './watch-calendars.ts';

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
