import { notBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import type { CalendarService } from './calendar-service.ts';
import type { CalendarSources } from './calendar-sources.ts';

export function buildCalendar(_services: Services): CalendarService {
  return notBuilt('calendar');
}

export function buildCalendarSources(_services: Services): CalendarSources {
  return notBuilt('calendarSources');
}
