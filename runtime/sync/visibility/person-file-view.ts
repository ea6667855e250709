import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../server/services.ts';

/** Nothing unless the colleague uploaded the file or sees a line it is attached to; `name` is what it is called there. */
export function personFileView(_services: Services, _personId: string, _sha256: string): { name?: string } | undefined {
  return refuseNotBuilt('personFileView');
}
