import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';

/** Files of another PC travel over the device link, which this runtime does not have. */
export function requireThisPc({ pcs }: Services, deviceId: string | undefined): void {
  if (pcs.isThisPc(deviceId)) return;
  throw new OstrelError('unavailable', 'Linked PCs are not available in this runtime.');
}
