import { dropUndefined, eachField } from '../../../common/columns.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import { pairLink } from '../../../common/devices/pair-code.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectUnknownParams } from '../../../common/fields/params.ts';
import type { JsonObject } from '../../../common/json.ts';
import { computerMethods } from '../../../common/methods/computer.ts';
import { deviceMethods } from '../../../common/methods/devices.ts';
import { remoteMethods } from '../../../common/methods/remote.ts';
import { webAppMethods } from '../../../common/methods/web-app.ts';
import { type DeviceView, isOwnDevice } from '../../../common/records/device.ts';
import { publicCaps } from '../../../common/records/device-caps.ts';
import type { PairCode } from '../../../common/records/pairing.ts';
import { isAgentOrScript, isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { goOnAfterRemoval } from '../../devices/company/ask-whether-back.ts';
import { claimDevice } from '../../devices/company/ask-whose.ts';
import { formerName, nameGivenHere } from '../../devices/company/former-names.ts';
import { leaveFirm } from '../../devices/company/leave-firm.ts';
import { overruledRemover } from '../../devices/company/own-removal.ts';
import { removeDevices } from '../../devices/company/remove-devices.ts';
import { filesMadeThere } from '../../devices/files/files-made-there.ts';
import { requireOneOwner } from '../../devices/pairing/read-decision.ts';
import { refuseOldKey } from '../../security/start-address.ts';
import type { Services } from '../../services.ts';
import { copyFromPcs } from '../../sync/files/stored/bring-here.ts';
import { syncLag } from '../../sync/records/sync-lag.ts';
import { callerDeviceName, requireLiveCaller } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const listDevices: Handler<'devices.list'> = (_, { services, scope }) => {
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

const renameDevice: Handler<'devices.rename'> = ({ id, name }, { services }) => {
  services.devices.rename(id, name);
  const renamed = services.devices.list().find((device) => device.id === id) ?? throwNotFound('Device');
  nameGivenHere(services, id, renamed.name);
  return renamed;
};

const revokeDevice: Handler<'devices.revoke'> = async ({ id, also, back }, { services, scope, extras }) => {
  const device = services.pcs.store.get(id);
  if (!device || device.revokedAt !== undefined) throwNotFound('Device');
  const endsOwnRemoval = services.workStop.isClosed && overruledRemover(services)?.ref === id;
  if (endsOwnRemoval) refuseOldKey(services, scope);
  await removeDevices(services, extras.network.island, [id], also);
  if (back) extras.network.island.takeBack(id, back);
  if (endsOwnRemoval) goOnAfterRemoval(services);
  return { ok: true };
};

const filesMade: Handler<'devices.filesMade'> = ({ id, also }, { services }) => filesMadeThere(services, id, also);

const copyFiles: Handler<'devices.copyFiles'> = ({ id, also = [] }, { services }) => {
  if (!services.pcs.isOwnPc(id)) throwNotFound('Device');
  return copyFromPcs(services, [id, ...also]);
};

const claim: Handler<'devices.claim'> = ({ id }, { services }) => {
  claimDevice(services, id);
  return { ok: true };
};

const believe: Handler<'devices.believe'> = async ({ id, back }, { extras }) => {
  await extras.network.island.believe(id, back);
  return { ok: true };
};

const setCommOnly: Handler<'devices.commOnly'> = ({ id, on }, { extras }) => {
  extras.network.island.setCommOnly(id, on);
  return { ok: true };
};

const wakeDevice: Handler<'devices.wake'> = async ({ id }, { services }) => {
  await services.devices.wake(id);
  return { ok: true };
};

const leaveCompany: Handler<'devices.leave'> = async (_, { services }) => {
  if (services.workStop.isRemoved || services.pcs.ofCompany().length === 0)
    throw new OstrelError('conflict', 'This PC works for no other company.');
  await leaveFirm(services);
  return { ok: true };
};

const sayBye: Handler<'devices.bye'> = async ({ reason }, { services, scope, extras }) => {
  if (scope.kind !== 'owner' || !scope.main)
    throw new OstrelError('forbidden', "devices.bye is the desktop app's own step right before it stops.");
  if (reason !== 'update') await services.sync.moves.handOverAll();
  await services.devices.bye(reason);
  const isWritten = extras.network.wakeFile.write();
  return { ok: true, sleeper: reason === 'quit' && isWritten };
};

const decide: Handler<'remote.decide'> = async (params, { extras, services, scope }) => {
  const { id, accept, name, user: given, personId, newPerson, replaces, plans, via } = params;
  requireOneOwner(given, personId, newPerson);
  const user = personId === undefined ? given : services.numbers.userOf(personId)?.n;
  if (personId !== undefined && user === undefined)
    throw new OstrelError('not_found', 'That person has no number here yet.');
  const by = 'deviceId' in scope && scope.deviceId ? services.numbers.deviceByRef(scope.deviceId)?.n : undefined;
  await extras.network.pairing.decide(id, accept, eachField({ name, user, newPerson, replaces, plans, via, by }));
  return { ok: true };
};

const pairCodes: Handler<'remote.qr'> = async (_, { extras, services }) => {
  const { island, pairing } = extras.network;
  const { place } = pairing.target;
  await island.keys.ready();
  const { companyId, myId } = island.ids();
  // It takes long to load, and each start would wait for it.
  const { toDataURL } = await import('qrcode');
  const address = services.outside.addresses.pairingPage ?? (await ownPairingPage(services)) ?? '';
  const picture = async (code: string | undefined): Promise<PairCode | undefined> => {
    if (!code) return undefined;
    const url = pairLink(address, dropUndefined({ code, place }));
    return { code, url, qrDataUrl: await toDataURL(url, { width: 320, margin: 4, errorCorrectionLevel: 'M' }) };
  };
  const [company, mine] = await Promise.all([picture(companyId), picture(myId)]);
  return dropUndefined({ companyId: company, myId: mine });
};

// Each is also a colleague's own variant, which no schema has checked.

const subscribeToPush: Handler<'pwa.pushSubscribe'> = (params, context) => {
  requireLiveCaller(context);
  rejectUnknownParams(sentOf(params), ['subscription']);
  context.services.pwa.subscribe(context.scope, params.subscription);
  return { ok: true };
};

const pushConfig: Handler<'pwa.pushConfig'> = (params, context) => {
  requireLiveCaller(context);
  rejectUnknownParams(sentOf(params), ['endpoint']);
  return context.services.pwa.pushConfig(context.scope, params.endpoint ?? undefined);
};

const unsubscribeFromPush: Handler<'pwa.pushUnsubscribe'> = (params, context) => {
  requireLiveCaller(context);
  rejectUnknownParams(sentOf(params), ['endpoint']);
  return { ok: true, removed: context.services.pwa.unsubscribe(context.scope, params.endpoint ?? undefined) };
};

/** Those that the device had removed. */
const letsOthersIn = ({ back }: JsonObject) => Array.isArray(back) && back.length > 0;

export const registerDevicesRpc = registrar(deviceMethods, {
  'devices.list': { agent: 'open', secure: true, run: listDevices },
  'devices.rename': { agent: 'person', secure: true, lasts: false, run: renameDevice },
  'devices.revoke': { agent: 'person', secure: true, lasts: letsOthersIn, run: revokeDevice },
  'devices.filesMade': { agent: 'person', secure: true, lasts: false, run: filesMade },
  'devices.copyFiles': { agent: 'person', secure: true, lasts: false, run: copyFiles },
  'devices.claim': { agent: 'person', secure: true, run: claim },
  'devices.believe': { agent: 'person', secure: true, run: believe },
  'devices.commOnly': { agent: 'person', secure: true, run: setCommOnly },
  'devices.leave': { agent: 'person', secure: true, run: leaveCompany },
  'devices.bye': { agent: 'person', secure: true, lasts: false, run: sayBye },
  'devices.wake': { agent: 'setup', secure: true, run: wakeDevice },
});

/** Else an agent could open the pairing page and let itself in. */
const byPerson = { agent: 'person', secure: true } as const;

export const registerRemoteRpc = registrar(remoteMethods, {
  'remote.state': { agent: 'open', secure: true, run: (_, { extras }) => extras.network.pairing.state() },
  'remote.connect': {
    ...byPerson,
    run: ({ code, name }, { extras }) => extras.network.pairing.joiner.connect(code, { name }),
  },
  'remote.name': {
    ...byPerson,
    async run({ name }, { extras }) {
      await extras.network.pairing.joiner.rename(name);
      return { ok: true };
    },
  },
  'remote.confirm': { ...byPerson, run: (_, { extras }) => extras.network.pairing.joiner.confirm() },
  'remote.cancel': {
    ...byPerson,
    lasts: false,
    run(_, { extras }) {
      extras.network.pairing.joiner.cancel();
      return { ok: true };
    },
  },
  'remote.decide': { ...byPerson, lasts: ({ accept }) => accept !== false, run: decide },
  'remote.makeRoom': {
    ...byPerson,
    run(_, { extras }) {
      extras.network.pairing.target.makeRoom();
      return { ok: true };
    },
  },
  'remote.qr': { agent: 'open', secure: true, run: pairCodes },
  'remote.relay': { agent: 'setup', secure: true, run: (_, { extras }) => extras.network.meeting.state() },
  'remote.newCompanyId': {
    ...byPerson,
    run: async (_, { extras }) => ({ companyId: await extras.network.island.newCompanyId() }),
  },
});

export const registerWebAppRpc = registrar(webAppMethods, {
  'pwa.state': { agent: 'open', secure: true, run: (_, { services }) => services.pwa.state() },
  'pwa.enable': {
    agent: 'setup',
    secure: true,
    lasts: true,
    run: ({ enabled, bind }, { services }) => services.pwa.enable(enabled, bind ?? undefined),
  },
  'pwa.pushSubscribe': { agent: 'setup', run: subscribeToPush, forColleague: subscribeToPush },
  'pwa.pushConfig': { agent: 'open', run: pushConfig, forColleague: pushConfig },
  'pwa.pushUnsubscribe': { agent: 'setup', run: unsubscribeFromPush, forColleague: unsubscribeFromPush },
});

export const registerComputerRpc = registrar(computerMethods, {
  'computer.preview': {
    agent: 'computer',
    secure: true,
    run: ({ deviceId, display, forAgents }, { services, scope }) =>
      services.computer.preview({
        deviceId: deviceId ?? undefined,
        display: display ?? undefined,
        forAgent: forAgents === true || isAgentOrScript(scope),
      }),
  },
  'computer.activity': { agent: 'open', run: (_, { services }) => services.computer.activity.current() },
  'computer.stop': {
    agent: 'open',
    run: (_, context) => context.services.computer.activity.stop(callerDeviceName(context)),
  },
  'computer.resume': { agent: 'person', lasts: false, run: (_, { services }) => services.computer.resume() },
});

/** Without a page of the maker's, a phone's browser joins at this company's own pages, where it can reach them. */
async function ownPairingPage({ pwa }: Services): Promise<string | undefined> {
  return (await pwa.urls()).find((url) => !url.startsWith('http://localhost:'));
}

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
    if (device.self || !isOwn(device)) return device;
    if (!services.devices.isOnline(device.id)) return { ...device, behind: lags.get(device.n ?? 0) || undefined };
    // What is on its way is there in a moment.
    const untaken = services.sync.links.untaken(device.id);
    return untaken.length > 0 ? { ...device, untaken } : device;
  });
}

function withTakeovers({ sync }: Services, devices: DeviceView[]): DeviceView[] {
  return devices.map((device) => {
    const takeovers = device.status === 'online' ? [] : sync.moves.takeovers(device.id);
    return takeovers.length > 0 ? { ...device, takeovers } : device;
  });
}
