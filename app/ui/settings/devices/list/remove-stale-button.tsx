import type { DeviceView } from '../../../../../common/records/device.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { relativeTime } from '../../../controls/time-texts.ts';
import { deviceList } from '../../../data/devices.ts';
import { mayCall } from '../../../data/may-change.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isStale, lastUse } from './device-texts.ts';

const named = 6;

export function RemoveStaleButton({ devices }: { devices: readonly DeviceView[] }) {
  const [busy, run] = useBusyAction();
  const stale = devices.filter((device) => isStale(device, Date.now()) && mayCall(device, 'devices.revoke'));
  if (stale.length === 0) return null;

  async function remove(): Promise<void> {
    const names = stale
      .slice(0, named)
      .map((device) => `${device.name} (last used ${relativeTime(lastUse(device) ?? 0)})`);
    const more = stale.length > named ? ` and ${stale.length - named} more` : '';
    const title = `Remove ${stale.length === 1 ? '1 device' : `${stale.length} devices`} not seen for 30 days?`;
    const body = `${names.join(', ')}${more}. They leave the company on every device; joining again needs a code on each.`;
    if (!(await confirmDialog({ title, body, confirmLabel: 'Remove', danger: true }))) return;
    for (const { id, name } of stale)
      if (!(await run(() => rpc.call('devices.revoke', { id }), `Could not remove ${name}`))) break;
    await deviceList.reload();
  }

  return (
    <Button variant="ghost" class="remove-stale" busy={busy} onClick={remove}>
      Remove devices not seen for 30 days
    </Button>
  );
}
