import { dropUndefined } from '../../../common/columns.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { type DeviceView, isOwnDevice } from '../../../common/records/device.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { goOnAfterRemoval } from '../../devices/company/ask-whether-back.ts';
import { claimDevice } from '../../devices/company/ask-whose.ts';
import { formerName, nameGivenHere } from '../../devices/company/former-names.ts';
import { leaveFirm } from '../../devices/company/leave-firm.ts';
import { overruledRemover } from '../../devices/company/own-removal.ts';
import { removeDevices } from '../../devices/company/remove-devices.ts';
import { filesMadeThere } from '../../devices/files/files-made-there.ts';
import { publicCaps } from '../../devices/mesh/device-info.ts';
import { refuseOldKey } from '../../security/start-address.ts';
import type { Services } from '../../services.ts';
import { copyFromPcs } from '../../sync/files/stored/bring-here.ts';
import { syncLag } from '../../sync/records/sync-lag.ts';
import type { Handler } from '../registrar.ts';

export const listDevices: Handler<'devices.list'> = (_, { services, scope }) => {
  if (scope.kind === 'owner' && scope.agentId)
    throw new OstrelError('forbidden', 'Use the devices.list tool for the agent-view of linked devices.');
  const devices = services.devices.list().map((device) => {
    const former = device.self ? undefined : formerName(services, device.id);
    return { ...withDisputed(services, device), ...(former && { former }) };
  });
  const isPerson = isOwnWindowOrDevice(scope);
  const askerId = 'deviceId' in scope ? scope.deviceId : undefined;
  return isPerson
    ? withTakeovers(services, withLag(services, devices)).map((device) =>
        device.id === askerId ? { ...device, asks: true } : device,
      )
    : devices.map((device) => ({ ...device, caps: publicCaps(device.caps) }));
};

function withDisputed({ pcs, devices, numbers }: Services, device: DeviceView): DeviceView {
  const { publicKey } = pcs.store.get(device.id) ?? {};
  const removed = (publicKey && devices.hooks.company?.disputedBy?.(publicKey)) || [];
  const disputed = removed.map((pc) => {
    const { id, name, user = 0 } = pc;
    const owner = isOwnDevice(pc, numbers.self()) ? undefined : numbers.user(user)?.name;
    return dropUndefined<NonNullable<DeviceView['disputed']>[number]>({ id, name, owner });
  });
  return disputed.length > 0 ? { ...device, disputed } : device;
}

/** Only of the person's own devices: others are not meant to have everything. */
function withLag(services: Services, devices: DeviceView[]): DeviceView[] {
  const lags = new Map(syncLag(services).map(({ n, behind }) => [n, behind]));
  const self = services.pcs.self();
  const isOwn = (device: DeviceView) => (device.kind === 'pc' ? linkRole(device) === 'ceo' : isOwnDevice(device, self));
  return devices.map((device) => {
    const behind = lags.get(device.n ?? 0);
    const isAway = !device.self && isOwn(device) && !services.devices.isOnline(device.id);
    return behind && isAway ? { ...device, behind } : device;
  });
}

function withTakeovers({ sync }: Services, devices: DeviceView[]): DeviceView[] {
  return devices.map((device) => {
    const takeovers = device.status === 'online' ? [] : sync.moves.takeovers(device.id);
    return takeovers.length > 0 ? { ...device, takeovers } : device;
  });
}

export const renameDevice: Handler<'devices.rename'> = ({ id, name }, { services }) => {
  services.devices.rename(id, name);
  const renamed = services.devices.list().find((device) => device.id === id) ?? throwNotFound('Device');
  nameGivenHere(services, id, renamed.name);
  return renamed;
};

export const revokeDevice: Handler<'devices.revoke'> = async ({ id, also, back }, { services, scope, extras }) => {
  const device = services.pcs.store.get(id);
  if (!device || device.revokedAt !== undefined) throwNotFound('Device');
  const endsOwnRemoval = services.workStop.isClosed && overruledRemover(services)?.ref === id;
  if (endsOwnRemoval) refuseOldKey(services, scope);
  await removeDevices(services, extras.network.island, [id], also);
  if (back) extras.network.island.takeBack(id, back);
  if (endsOwnRemoval) goOnAfterRemoval(services);
  return { ok: true };
};

export const filesMade: Handler<'devices.filesMade'> = ({ id, also }, { services }) =>
  filesMadeThere(services, id, also);

export const copyFiles: Handler<'devices.copyFiles'> = ({ id, also = [] }, { services }) => {
  if (!services.pcs.isOwnPc(id)) throwNotFound('Device');
  return copyFromPcs(services, [id, ...also]);
};

export const claim: Handler<'devices.claim'> = ({ id }, { services }) => {
  claimDevice(services, id);
  return { ok: true };
};

export const believe: Handler<'devices.believe'> = async ({ id, back }, { extras }) => {
  await extras.network.island.believe(id, back);
  return { ok: true };
};

export const setCommOnly: Handler<'devices.commOnly'> = ({ id, on }, { extras }) => {
  extras.network.island.setCommOnly(id, on);
  return { ok: true };
};

export const wakeDevice: Handler<'devices.wake'> = async ({ id }, { services }) => {
  await services.devices.wake(id);
  return { ok: true };
};

export const leaveCompany: Handler<'devices.leave'> = async (_, { services }) => {
  if (services.workStop.isRemoved || services.pcs.ofCompany().length === 0)
    throw new OstrelError('conflict', 'This PC works for no other company.');
  await leaveFirm(services);
  return { ok: true };
};

export const sayBye: Handler<'devices.bye'> = async ({ reason }, { services, scope, extras }) => {
  if (scope.kind !== 'owner' || !scope.main)
    throw new OstrelError('forbidden', "devices.bye is the desktop app's own step right before it stops.");
  if (reason !== 'update') await services.sync.moves.handOverAll();
  await services.devices.bye(reason);
  const isWritten = extras.network.wakeFile.write();
  return { ok: true, sleeper: reason === 'quit' && isWritten };
};
