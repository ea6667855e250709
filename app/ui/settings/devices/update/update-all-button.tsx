import type { DeviceView } from '../../../../../common/records/device.ts';
import { Button } from '../../../controls/button.tsx';
import { pcsToUpdate } from './pc-action.ts';
import { isUpdating, updatePcs } from './update-pcs.ts';

export function UpdateAllButton({ devices }: { devices: readonly DeviceView[] }) {
  const pcs = pcsToUpdate(devices);
  if (pcs.length < 2) return null;
  return (
    <Button busy={pcs.some(isUpdating)} onClick={() => updatePcs(pcs)}>
      Update all ({pcs.length})
    </Button>
  );
}
