import { type CalendarKind, calendarKinds } from '../../common/connectors/calendar-kinds.ts';
import { watchCalendars } from '../calendar/sources/watch-calendars.ts';
import type { ConnectionKind, ConnectionWatch } from '../connectors/stopped/connection-watch.ts';
import { watchAccounts } from '../connectors/stopped/watch-accounts.ts';
import { watchApps } from '../connectors/stopped/watch-apps.ts';
import { watchBridges } from '../connectors/stopped/watch-bridges.ts';
import type { TelegramBridge } from '../connectors/telegram/telegram-bridge.ts';
import type { Services } from '../services.ts';

export function connectionWatches(services: Services, telegram: TelegramBridge) {
  const [apps, calendars] = [watchApps(services), watchCalendars(services)];
  const kinds = Object.keys(calendarKinds) as CalendarKind[];
  const watchesOfCalendars = Object.fromEntries(kinds.map((kind) => [kind, calendars])) as Record<
    CalendarKind,
    ConnectionWatch
  >;
  return {
    mail: apps,
    http: apps,
    stdio: apps,
    ...watchesOfCalendars,
    telegram: watchBridges(services, telegram),
    account: watchAccounts(services),
  } satisfies Record<ConnectionKind, ConnectionWatch>;
}
