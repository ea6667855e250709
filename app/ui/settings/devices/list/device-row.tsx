import '../devices.css';
import { useId, useLayoutEffect, useState } from 'preact/hooks';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { maxDeviceName } from '../../../../../common/written-limits.ts';
import { Button, IconButton } from '../../../controls/button.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { Menu } from '../../../controls/menus/menu.tsx';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { useOnThisPc } from '../../../data/company-pcs.ts';
import { deviceList } from '../../../data/devices.ts';
import { mayCall, offer, type RecordMenu } from '../../../data/may-change.ts';
import { peopleById } from '../../../data/organisation.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { PcActionButton } from '../update/pc-action-button.tsx';
import { versionText } from '../update/pc-versions.ts';
import { askRemoval } from './ask-removal.ts';
import { deviceHint, formerText, stillHasText } from './device-texts.ts';
import { FilesMadeThere, FilesThere } from './files-there.tsx';

interface DeviceRowProps {
  device: DeviceView;
  /** All that the list shows. */
  devices: readonly DeviceView[];
  mayRemove: boolean;
}

export function DeviceRow({ device, devices, mayRemove }: DeviceRowProps) {
  const { id, name, n, userName, commOnly = false } = device;
  const [isRenaming, setRenaming] = useState(false);
  const [busy, run] = useBusyAction();
  const { button, popover } = usePopover();
  const now = useNow(minuteMs);
  const onThisPc = useOnThisPc();
  const personId = device.kind === 'pc' && device.personId;
  const person = userName?.trim() || (personId && (peopleById.value.get(personId)?.name ?? 'a person'));

  async function rename(typed: string): Promise<void> {
    const given = typed.trim();
    if (given.length > maxDeviceName) return;
    setRenaming(false);
    if (given && given !== name)
      await change(() => rpc.call('devices.rename', { id, name: given }), 'Could not rename');
  }

  async function remove(): Promise<void> {
    const leaves =
      device.kind !== 'pc' && device.asks
        ? 'You use it right now: it is signed out'
        : 'It leaves the company on every device';
    const body = [formerText(device, now), `${leaves} at once; joining again needs a code and Accept.`];
    const { disputed = [] } = device;
    const there = device.kind === 'pc' && mayCall(device, 'devices.filesMade') ? new FilesThere(device) : undefined;
    const removal = {
      title: `Remove ${name}?`,
      body: presentTexts(body).join('. '),
      confirmLabel: 'Remove',
      beside: there && <FilesMadeThere pc={device} there={there} />,
      through: name,
      disputed,
    };
    await askRemoval(removal, [device], devices, async (chosen) => {
      const pcs = devices.filter((other) => other.kind === 'pc' && chosen.also.includes(other.id));
      if (there && !(await there.mayGo(pcs.map((pc) => pc.id)))) return false;
      return change(() => rpc.call('devices.revoke', { id, ...chosen }), 'Could not remove');
    });
  }

  const change = (call: () => Promise<unknown>, failure: string) =>
    run(async () => {
      const done = await call();
      await deviceList.reload();
      return done;
    }, failure);
  const claim = () =>
    change(async () => {
      await rpc.call('devices.claim', { id });
      if (device.kind === 'pc') showToast({ title: `Say the same on ${name}, if you have not yet` });
    }, `${name} not changed`);
  const back = (device.ofCompany && device.disputed?.map((other) => other.id)) || [];
  const believe = (ids: string[]) =>
    change(() => rpc.call('devices.believe', { id, back: ids }), `${name} not changed`);
  const limit = () => change(() => rpc.call('devices.commOnly', { id, on: !commOnly }), `${name} not changed`);
  const removes = mayRemove && offer(device, 'devices.revoke', { label: 'Remove', danger: true, onSelect: remove });
  const actions: RecordMenu[number] = sectionOf([
    offer(device, 'devices.rename', { label: 'Rename', onSelect: () => setRenaming(true) }),
    offer(device, 'devices.commOnly', {
      label: commOnly ? 'Allow tools and agents' : 'Communication only',
      onSelect: limit,
    }),
    removes,
  ]);
  return (
    <SettingsRow
      label={
        <span class="device-name">
          <span class="device-dot" data-status={device.status} />
          {n !== undefined && <span title={`Device ${n}`}>{n}</span>}
          {isRenaming ? <NameField name={name} onDone={rename} /> : name}
        </span>
      }
      hint={deviceHint(device, { person: person || undefined, onThisPc, version: versionText(device, devices), now })}
      menu={() => [actions]}
    >
      {device.unclaimed && canCall('devices.claim') && (
        <Button busy={busy} onClick={claim}>
          It's mine
        </Button>
      )}
      {back.length > 0 && canCall('devices.believe') && (
        <Button busy={busy} onClick={() => believe(back)}>
          Lost or stolen
        </Button>
      )}
      {device.self &&
        canCall('devices.believe') &&
        device.disputed?.map((other) => (
          <Button key={other.id} busy={busy} onClick={() => believe([other.id])}>
            {stillHasText(other)}
          </Button>
        ))}
      <PcActionButton device={device} devices={devices} />
      {compactLayout.value && removes && (
        <Button variant="ghost" danger busy={busy} onClick={remove}>
          Remove
        </Button>
      )}
      {!compactLayout.value && actions.items.length > 0 && (
        <IconButton
          icon="dots-three"
          size="small"
          label={`More for ${name}`}
          {...button}
          title="Rename or remove"
          busy={busy}
        />
      )}
      <Menu {...popover} placement="bottom-end" label={name} sections={[actions]} />
    </SettingsRow>
  );
}

function NameField({ name, onDone }: { name: string; onDone(typed: string): void }) {
  const [typed, setTyped] = useState(name);
  const id = useId();
  useLayoutEffect(() => (document.getElementById(id) as HTMLInputElement).select(), []);
  function onKeyDown(event: KeyboardEvent & { currentTarget: HTMLInputElement }): void {
    if (event.key === 'Escape') event.currentTarget.value = name;
    if (event.key === 'Escape' || event.key === 'Enter') event.currentTarget.blur();
  }
  return (
    <TextInput
      id={id}
      aria-label="Device name"
      maxChars={maxDeviceName}
      value={typed}
      onChange={setTyped}
      onKeyDown={onKeyDown}
      onBlur={(event) => onDone(event.currentTarget.value)}
    />
  );
}
