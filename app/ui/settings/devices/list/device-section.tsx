import '../devices.css';
import { useEffect, useState } from 'preact/hooks';
import { isPaired } from '../../../../../common/devices/device-status.ts';
import { asObject, isPlainObject } from '../../../../../common/json.ts';
import { type DeviceView, deviceKinds } from '../../../../../common/records/device.ts';
import { firstListed } from '../../../../../common/text/first-listed.ts';
import { listText, presentTexts } from '../../../../../common/text/present-texts.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { relativeTime } from '../../../controls/time-texts.ts';
import { useOnThisPc } from '../../../data/company-pcs.ts';
import { deviceList, usePairing } from '../../../data/devices.ts';
import { photosAndFiles } from '../../../data/files/photos-and-files.ts';
import { mayCall } from '../../../data/may-change.ts';
import { keptDevicesKey } from '../../../data/offline/offline-store.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { idbKv } from '../../../foundation/storage/idb-kv.ts';
import { ListState } from '../../list-state.tsx';
import { pcsToUpdate } from '../update/pc-action.ts';
import { isUpdating, updatePcs } from '../update/update-pcs.ts';
import { DeviceRow } from './device-row.tsx';
import { isStale, lastUse } from './device-texts.ts';

const orderOfKinds = { pc: 0, phone: 1, browser: 1 };
const mostNamed = 6;
const keptVersion = 1;
const maxDevices = 200;

export function DeviceSection() {
  const { devices, error, loading } = useShownDevices();
  const mayRemove = usePairing()?.self.ceo === true;
  const shown = devices
    .filter(isPaired)
    .sort((a, b) => orderOfKinds[a.kind] - orderOfKinds[b.kind] || a.name.localeCompare(b.name));
  const others = shown.filter(({ self }) => !self);
  const row = (device: DeviceView) => (
    <DeviceRow key={device.id} device={device} devices={shown} mayRemove={mayRemove && !device.self} />
  );
  return (
    <SettingsGroup
      id="settings-devices"
      title="Devices"
      hint={shown.length === 0 && error}
      actions={
        <>
          <RemoveStaleButton devices={shown} />
          <UpdateAllButton devices={shown} />
        </>
      }
    >
      <ListState loading={loading && shown.length === 0} />
      {shown.filter(({ self }) => self).map(row)}
      {others.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the fields of a form.
        <div class="other-devices" role="group" aria-label="Other devices">
          {others.map(row)}
        </div>
      )}
    </SettingsGroup>
  );
}

function UpdateAllButton({ devices }: { devices: readonly DeviceView[] }) {
  const pcs = pcsToUpdate(devices);
  if (pcs.length < 2) return null;
  return (
    <Button busy={pcs.some(isUpdating)} onClick={() => updatePcs(pcs)}>
      Update all ({pcs.length})
    </Button>
  );
}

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

function RemoveStaleButton({ devices }: { devices: readonly DeviceView[] }) {
  const [busy, run] = useBusyAction();
  const onThisPc = useOnThisPc();
  const stale = devices.filter((device) => isStale(device, Date.now(), onThisPc) && mayCall(device, 'devices.revoke'));
  if (stale.length === 0) return null;

  async function remove(): Promise<void> {
    const names = stale.map((device) => `${device.name} (last used ${relativeTime(lastUse(device, onThisPc) ?? 0)})`);
    const title = `Remove ${stale.length === 1 ? '1 device' : `${stale.length} devices`} not seen${onThisPc} for 30 days?`;
    const left = `${firstListed(names, mostNamed)}. They leave the company on every device; joining again needs a code on each.`;
    const elsewhere = onThisPc && 'Your other PCs may have seen them since.';
    const body = presentTexts([elsewhere, left, ...(await lossWith(stale))]).join(' ');
    if (!(await confirmDialog({ title, body, confirmLabel: 'Remove', danger: true }))) return;
    for (const { id, name } of stale) {
      // One that came back while the question was open stays.
      const now = deviceList.items.peek().find((device) => device.id === id);
      if (now && !isStale(now, Date.now(), onThisPc)) continue;
      if (!(await run(() => rpc.call('devices.revoke', { id }), `Could not remove ${name}`))) break;
    }
    await deviceList.reload();
  }

  return (
    <Button variant="ghost" class="remove-stale" busy={busy} onClick={remove}>
      Remove devices not seen for 30 days
    </Button>
  );
}

/** The live list, or on a phone or in a browser that has no link, the one of the last visit. */
function useShownDevices() {
  const { data, error, loading } = useList(deviceList);
  const [kept, setKept] = useState<DeviceView[]>([]);
  const isLoaded = deviceList.loaded.value;
  const isLive = isLoaded && rpc.isOpen;

  useEffect(() => {
    if (!isPcWindow) void readKeptDevices().then(setKept);
  }, []);
  useEffect(() => {
    if (isLive && !isPcWindow) keepDevices(data);
  }, [isLive, data]);

  const devices = isLoaded ? data : kept;
  return { devices: isLive || isPcWindow ? devices : devices.map(outOfReach), error, loading };
}

/** Without a link, the page talks to none of the PCs, and knows of no other device. */
function outOfReach(device: DeviceView): DeviceView {
  const isLinked = device.status === 'online' || device.status === 'connecting';
  return { ...device, self: false, status: isLinked ? 'offline' : device.status };
}

function keepDevices(list: readonly DeviceView[]): void {
  idbKv?.set(keptDevicesKey, { v: keptVersion, at: Date.now(), list }).catch(() => {});
}

async function readKeptDevices(): Promise<DeviceView[]> {
  const { v, list } = asObject(await idbKv?.get(keptDevicesKey).catch(() => undefined));
  const devices: unknown[] = v === keptVersion && Array.isArray(list) ? list : [];
  return devices.filter(isDevice).slice(0, maxDevices);
}

function isDevice(value: unknown): value is DeviceView {
  const { id, name, status, kind, caps, fingerprint } = asObject(value);
  const hasTexts = [id, name, status, fingerprint].every((text) => typeof text === 'string');
  return hasTexts && deviceKinds.some((known) => known === kind) && isPlainObject(caps);
}
