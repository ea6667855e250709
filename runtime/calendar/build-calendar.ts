import type { Services } from '../services.ts';
import { CalendarService } from './calendar-service.ts';
import { CalendarSources } from './calendar-sources.ts';
import { registerCalendarAsk } from './peers/answer-calendar-ask.ts';

export function buildCalendar(services: Services): CalendarService {
  registerCalendarAsk(services);
  return new CalendarService(services);
}

export function buildCalendarSources(services: Services): CalendarSources {
  return new CalendarSources(services);
}
