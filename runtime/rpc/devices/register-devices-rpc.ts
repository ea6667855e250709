import type { JsonObject } from '../../../common/json.ts';
import { computerMethods } from '../../../common/methods/computer.ts';
import { deviceMethods } from '../../../common/methods/devices.ts';
import { remoteMethods } from '../../../common/methods/remote.ts';
import { webAppMethods } from '../../../common/methods/web-app.ts';
import { isAgentOrScript } from '../../../common/rpc.ts';
import { callerDeviceName } from '../callers/caller-device-name.ts';
import { registrar } from '../registrar.ts';
import {
  believe,
  claim,
  copyFiles,
  filesMade,
  leaveCompany,
  listDevices,
  renameDevice,
  revokeDevice,
  sayBye,
  setCommOnly,
  wakeDevice,
} from './devices.ts';
import { decide, pairCodes } from './remote.ts';
import { pushConfig, subscribeToPush, unsubscribeFromPush } from './web-app.ts';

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
  'computer.resume': { agent: 'person', lasts: false, run: (_, { services }) => services.computer.activity.resume() },
});
