/** What the runtime needs of the hourly usage counter so far. It is not built yet. */
export interface UsageCounter {
  /** Marks the current hour as one in which the app was used. */
  touch(): void;
}
