import type { Services } from '../../services.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';

export interface NumberedPc {
  id: string;
  name: string;
  self: boolean;
}

export function pcByNumber({ db }: Services, number: unknown): NumberedPc | { error: string } {
  const devices = new DeviceStore(db).list({ includeRevoked: true });
  const pcs = devices.filter(({ kind, status, n }) => kind === 'pc' && status !== 'revoked' && n !== undefined);
  const listed = `PCs: ${pcs.map(({ n, name, self }) => `${n} ${name}${self ? ' (this one)' : ''}`).join(', ') || 'none'}.`;
  if (!Number.isInteger(number))
    return { error: `device takes a PC's number from the legend or devices.list. ${listed}` };
  const device = pcs.find(({ n }) => n === number) ?? devices.find(({ n }) => n === number);
  if (!device) return { error: `No device has the number ${number}. ${listed}` };
  const { id, name, self, kind, status } = device;
  if (status === 'revoked')
    return { error: `${name} (${number}) was removed, so it cannot run tools any more. ${listed}` };
  return kind === 'pc'
    ? { id, name, self }
    : { error: `${number} ${name} is a ${kind}, not a PC: tools run on PCs. ${listed}` };
}
