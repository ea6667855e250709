import '../devices.css';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { Button } from '../../../controls/button.tsx';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { usePairing } from '../../../data/devices.ts';
import { peopleById } from '../../../data/organisation.ts';
import { ListState } from '../../list-state.tsx';
import { pcsToUpdate } from '../update/pc-action.ts';
import { isUpdating, updatePcs } from '../update/update-pcs.ts';
import { DeviceRow } from './device-row.tsx';
import { isListed } from './device-texts.ts';
import { RemoveStaleButton } from './remove-stale-button.tsx';
import { useShownDevices } from './use-shown-devices.ts';

const order = { pc: 0, phone: 1, browser: 1 };

export function DeviceSection() {
  const { devices, error, loading } = useShownDevices();
  const mayRemove = usePairing()?.self.ceo === true;
  const shown = devices
    .filter((device) => isListed(device, peopleById.value))
    .sort((a, b) => order[a.kind] - order[b.kind] || a.name.localeCompare(b.name));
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
