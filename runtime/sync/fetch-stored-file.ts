import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

/** Asks the linked PCs for the bytes of a stored file, and says whether they arrived. */
export async function fetchStoredFile({ pcs }: Pick<Services, 'pcs'>, _sha256: string): Promise<boolean> {
  return pcs.linked().length > 0 ? refuseNotBuilt('fetchStoredFile') : false;
}
