/** What the runtime needs of the calendar so far. The service itself is not built yet. */
export interface CalendarService {
  stop(): void;
}
