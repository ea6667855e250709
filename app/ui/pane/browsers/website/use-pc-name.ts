import { cutText } from '../../../../../common/text/cut-text.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { companyPcs } from '../../../data/company-pcs.ts';
import { deviceList } from '../../../data/devices.ts';

const longestName = 60;
/** By device, as its tabs last said. */
const heard = new Map<string, string>();

/** Without a device, of the PC whose runtime this page talks to. */
export function usePcName(device: string, said: string | undefined): string {
  if (said) heard.set(device, visibleName(cutText(said, longestName)));
  const name = heard.get(device);
  const pcs = companyPcs(deviceList.use(name === undefined));
  return name ?? (pcs.find(({ id, self }) => (device ? id === device : self))?.name || 'another PC');
}
