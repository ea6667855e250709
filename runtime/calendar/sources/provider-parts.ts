import type { ConsentParts } from '../sign-in/loopback-consent.ts';
import type { CalendarRepo } from '../store/calendar-repo.ts';
import type { CalendarSourceRepo } from './calendar-source-repo.ts';

/** What providers need of the connected calendars. */
export interface ProviderParts extends ConsentParts {
  sources: CalendarSourceRepo;
  entries: CalendarRepo;
  /** In which dates without a zone are read and written. */
  zone(): string;
}
