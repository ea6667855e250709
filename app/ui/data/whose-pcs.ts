import type { DeviceView } from '../../../common/records/device.ts';
import { companyPcs } from './company-pcs.ts';

/** On the company's PCs: those that a colleague brought along. */
export function pcsOfColleague(id: string, devices: readonly DeviceView[]): DeviceView[] {
  return companyPcs(devices).filter(({ personId }) => personId === id);
}

/** As against that of a colleague, or of the company that the person works for. */
export function isOwnPc({ kind, personId, joinedAs, ofFirm }: DeviceView): boolean {
  return kind === 'pc' && !personId && !ofFirm && (joinedAs === undefined || joinedAs === 'ceo');
}
