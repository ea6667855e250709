import { OstrelError } from '../../../common/errors.ts';
import { readUpdateState, type UpdateState } from '../../../common/records/update-state.ts';
import type { Services } from '../../services.ts';

export async function updateThisPc({ host }: Pick<Services, 'host'>): Promise<UpdateState> {
  if (host.update) return readUpdateState(await host.update());
  throw new OstrelError(
    'unavailable',
    'This Tamsel runs without its app window, so it cannot update itself from here.',
  );
}

/** What this PC answers when a linked PC calls `system.update` on it. */
export async function updateForPeer(
  services: Pick<Services, 'host' | 'pcs'>,
  callerDeviceId: string,
): Promise<UpdateState> {
  if (!services.pcs.isOwnPc(callerDeviceId)) throw new OstrelError('forbidden', 'Only your own PCs update this PC.');
  return updateThisPc(services);
}
