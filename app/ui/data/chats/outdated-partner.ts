import { useEffect } from 'preact/hooks';
import { isPersonId, ownerEntryId } from '../../../../common/ids.ts';
import type { DeviceView } from '../../../../common/records/device.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { companyPcs } from '../company-pcs.ts';
import { deviceList } from '../devices.ts';

/** Why nothing that is written to a colleague reaches their PC: one of the two runs too old a version. */
export function useOutdatedPartner(id: string | undefined, name: string): string | undefined {
  const isPerson = id !== undefined && (isPersonId(id) || id === ownerEntryId) && canCall('devices.list');
  useEffect(() => (isPerson ? deviceList.hold() : undefined), [isPerson]);
  return isPerson ? outdatedText(id, name, deviceList.items.value) : undefined;
}

/** On a member's PC, all colleagues are reached through the company's. */
export function outdatedText(id: string, name: string, devices: readonly DeviceView[]): string | undefined {
  const pcs = companyPcs(devices);
  const ways = pcs.some(({ ofFirm }) => ofFirm)
    ? pcs.filter(({ ofFirm }) => ofFirm)
    : pcs.filter((pc) => pc.ownerId === id);
  if (ways.some((pc) => pc.status === 'online' && !pc.findsUsOutdated)) return undefined;
  if (ways.some((pc) => pc.findsUsOutdated)) return pcText('Nothing goes out or comes in: update Tamsel on this PC');
  return ways.some((pc) => pc.outdated) ? `The PC of ${name} gets nothing until Tamsel is updated there` : undefined;
}
