// What the status file says of the company's other devices. The links that know it are not built yet.
import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import type { StatusEntry } from '../storage/status-entry.ts';

export interface ReachablePhone {
  name: string;
  via: 'app' | 'adb';
  /** Of an app phone linked to this PC. */
  use?: 'on' | 'off' | 'away';
  /** The name of the other PC it hangs on. */
  pc?: string;
}

export function listPhones(_services: Services): ReachablePhone[] {
  return refuseNotBuilt('listPhones');
}

/** One entry per other PC and phone, and one per communication-only PC that agents run on. */
export function deviceStatusLines(_services: Services): StatusEntry[] {
  return refuseNotBuilt('deviceStatusLines');
}

/** Nothing without another PC. */
export function syncStatusLine(_services: Services): StatusEntry | undefined {
  return refuseNotBuilt('syncStatusLine');
}
