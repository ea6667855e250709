import { is } from '../fields/is.ts';
import { type Params, readEnum, rejectParam } from '../fields/params.ts';
import { isGiven } from '../json.ts';
import { type AwayReason, awayReasons, type DeviceView, type FilesCopied, type FilesMade } from '../records/device.ts';
import { maxDeviceName } from '../written-limits.ts';
import { method, type Ok, reading } from './method.ts';

const id = is.text(128);
/** Devices that whoever is removed had brought in. */
export const also = is.list(id, 10_000).maybe();

export const deviceMethods = {
  'devices.list': reading<DeviceView[]>().takes("The company's devices, this one first."),
  'devices.rename': method<DeviceView>().takesOnly('Renames a device.', { id, name: is.text(maxDeviceName) }),
  'devices.revoke': method<Ok>().takes(
    'Removes a device from the company. Of the devices that it had brought in, those in `also` go with it; the others stay. Those in `back`, which it had removed, are let in again.',
    { id, also, back: is.list(id, 100).maybe() },
  ),
  'devices.filesMade': method<FilesMade>().takesOnly(
    'What only another PC holds: the files that agents made there, and how many photos and other stored files.',
    { id, also },
  ),
  'devices.copyFiles': method<FilesCopied>().takesOnly(
    'Copies the stored files here that only another PC holds. Answers after a moment; called again, it says how far it is.',
    { id, also },
  ),
  'devices.claim': method<Ok>().takesOnly('Says that a device is their own, which the company lists as such.', { id }),
  'devices.believe': method<Ok>().takesOnly(
    "On a member's PC: says that a CEO still has the PCs in `back`, and not the device that had removed them. On a CEO's, with its own id: says so of PCs whose remover is out already.",
    { id, back: is.list(id, 100) },
  ),
  'devices.commOnly': method<Ok>().takesOnly('Whether a device only communicates, and runs no agents.', {
    id,
    on: is.boolean,
  }),
  'devices.bye': method<Ok & { sleeper: boolean }>().takesOnly('Tells the other PCs that this one goes for a while.', {
    reason: is.field({ type: 'string' }, readReason).unlisted(),
  }),
  'devices.leave': method<Ok>().takesOnly(
    "Takes this PC out of the company that its person works for. What is the person's own stays here.",
  ),
  'devices.wake': method<Ok>().takesOnly('Wakes a sleeping PC.', { id }),
};

function readReason(params: Params, key: string): AwayReason {
  return isGiven(params[key]) ? readEnum(params, key, awayReasons) : rejectParam(key, 'quit, update or session-end');
}
