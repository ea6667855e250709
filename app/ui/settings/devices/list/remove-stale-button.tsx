import type { DeviceView } from '../../../../../common/records/device.ts';
import { listText } from '../../../../../common/text/present-texts.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { relativeTime } from '../../../controls/time-texts.ts';
import { deviceList } from '../../../data/devices.ts';
import { photosAndFiles } from '../../../data/files/photos-and-files.ts';
import { mayCall } from '../../../data/may-change.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isStale, lastUse } from './device-texts.ts';

const named = 6;

/** What nobody else has goes with these PCs. Two of them may have the only copies of a file. */
async function lossWith(devices: readonly DeviceView[]): Promise<string[]> {
  const pcs = devices.filter((device) => device.kind === 'pc' && mayCall(device, 'devices.filesMade'));
  const [id, ...also] = pcs.map((pc) => pc.id);
  if (!id) return [];
  const names = listText(pcs.map(({ name }) => name));
  const made = await rpc.call('devices.filesMade', { id, also }).catch(() => undefined);
  if (!made) return [`Whether only ${names} ${pcs.length > 1 ? 'have' : 'has'} photos and files is not known.`];
  const whose = pcs.length > 1 ? 'only they have' : 'only it has';
  return made.stored > 0 ? [`${photosAndFiles(made.stored)} are lost with ${names}: ${whose} them.`] : [];
}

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
    const left = `${names.join(', ')}${more}. They leave the company on every device; joining again needs a code on each.`;
    const body = [left, ...(await lossWith(stale))].join(' ');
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
