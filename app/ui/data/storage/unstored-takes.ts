import type { KeptTake } from './take-store.ts';

/** Recordings that this browser would not store whole, and that no widget holds now. They live as long as their page. */
export const unstoredTakes = new Set<KeptTake>();
