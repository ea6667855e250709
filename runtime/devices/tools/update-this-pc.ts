import { OstrelError } from '../../../common/errors.ts';
import { readUpdateState, type UpdateState } from '../../../common/records/update-state.ts';
import type { Services } from '../../services.ts';

export async function updateThisPc({ host }: Pick<Services, 'host'>): Promise<UpdateState> {
  if (host.update) {
    const state = readUpdateState(await host.update());
    if (state.status !== 'development' || !host.app.packaged) return state;
    return { ...state, status: 'error', message: 'This package looks for no updates: install a newer one over it.' };
  }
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
