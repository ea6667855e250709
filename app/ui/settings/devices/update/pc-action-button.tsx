import type { DeviceView } from '../../../../../common/records/device.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { pcAction } from './pc-action.ts';
import { isUpdating, updatePcs } from './update-pcs.ts';
import { wakePc } from './wake-pc.ts';

export function PcActionButton({ device, devices }: { device: DeviceView; devices: readonly DeviceView[] }) {
  const [busy, run] = useBusyAction();
  const { name } = device;
  const action = pcAction(device, devices);

  async function wake(): Promise<void> {
    await wakePc(device);
    showToast({ title: `Waking ${name}`, body: 'Its app starts there in a moment and connects by itself.' });
  }

  if (action === 'update' || isUpdating(device)) {
    return (
      <Button aria-label={`Update ${name}`} busy={isUpdating(device)} onClick={() => updatePcs([device])}>
        Update
      </Button>
    );
  }
  if (action !== 'wake' && !busy) return null;
  return (
    <Button aria-label={`Wake ${name}`} busy={busy} onClick={() => run(wake, `Could not wake ${name}`)}>
      Wake
    </Button>
  );
}
