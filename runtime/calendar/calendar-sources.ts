/** What the runtime needs of the connected calendars so far. They are not built yet. */
export interface CalendarSources {
  /** Reads the connected calendars a few seconds after the start. */
  start(): void;
  /** The PC woke up, or the person came back to it. */
  resumed(): void;
  stop(): void | Promise<void>;
}
