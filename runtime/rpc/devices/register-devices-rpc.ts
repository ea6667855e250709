import { deviceMethods } from '../../../common/methods/devices.ts';
import { registrar } from '../registrar.ts';
import { listDevices, renameDevice, revokeDevice, sayBye, setCommOnly, wakeDevice } from './devices.ts';

export const registerDevicesRpc = registrar(deviceMethods, {
  'devices.list': { agent: 'open', secure: true, run: listDevices },
  'devices.rename': { agent: 'person', secure: true, run: renameDevice },
  'devices.revoke': { agent: 'person', secure: true, run: revokeDevice },
  'devices.commOnly': { agent: 'person', secure: true, run: setCommOnly },
  'devices.bye': { agent: 'person', secure: true, run: sayBye },
  'devices.wake': { agent: 'setup', secure: true, run: wakeDevice },
});
