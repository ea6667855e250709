import { ifBuilt, refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

/** Asks the linked PCs for the bytes of a stored file, and says whether they arrived. */
export async function fetchStoredFile({ devices }: Services, _sha256: string): Promise<boolean> {
  return ifBuilt(devices) ? refuseNotBuilt('fetchStoredFile') : false;
}
