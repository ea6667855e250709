import type { DeviceView, PcView } from '../../../common/records/device.ts';
import { companyPcs } from './company-pcs.ts';

/** On the company's PCs: those of a colleague, who may lead it, too. */
export function pcsOfColleague(id: string, devices: readonly DeviceView[]): PcView[] {
  return companyPcs(devices).filter(({ ownerId }) => ownerId === id);
}

/**
 * As against that of a colleague, or of the company that the person works for. CEOs have their PCs in common; whose a phone is,
 * or one of those PCs, tells `isOwnDevice`.
 */
export function isOwnPc(device: DeviceView): device is PcView {
  if (device.kind !== 'pc') return false;
  const { personId, joinedAs, ofFirm } = device;
  return !personId && !ofFirm && (joinedAs === undefined || joinedAs === 'ceo');
}
