import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { readUpdateState, type UpdateState } from '../../../common/records/update-state.ts';
import { updateThisPc } from '../../devices/tools/update-this-pc.ts';
import type { Services } from '../../services.ts';
import { installBuild } from '../../storage/installs/install-build.ts';
import type { Handler } from '../registrar.ts';

export const install: Handler<'system.install'> = async ({ installer }, { services }) => {
  const { from, to } = await installBuild(services, installer);
  return { ok: true, from, to };
};

export const update: Handler<'system.update'> = ({ device }, { services }) => {
  // Null is refused, not read as "here": a page that lost its device id must not restart this PC.
  if (device === null) rejectParam('device', 'an id');
  return device === undefined || services.pcs.isThisPc(device)
    ? updateThisPc(services)
    : updateOtherPc(services, device);
};

async function updateOtherPc(services: Services, deviceId: string): Promise<UpdateState> {
  const { devices, pcs } = services;
  const pc = pcs.own().find(({ id }) => id === deviceId);
  if (!pc) throw new OstrelError('not_found', 'That PC is not one of your linked PCs.', { details: { deviceId } });
  if (!devices.isOnline(deviceId) && !devices.isOutdated(deviceId)) {
    throw new OstrelError('unavailable', `${pc.name} is offline right now.`, {
      details: { deviceId, reachable: false },
    });
  }
  return readUpdateState(await devices.call(deviceId, 'system.update', {}));
}
