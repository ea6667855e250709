import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { deviceList, usePairing } from '../../data/devices.ts';
import { ListState } from '../list-state.tsx';
import { AddDeviceSection } from './add-device-section.tsx';
import { DeviceRow } from './device-row.tsx';
import { RemoveStaleButton } from './remove-stale-button.tsx';

const order = { pc: 0, phone: 1, browser: 1 };

export function DevicesPage() {
  const { data, error, loading } = useList(deviceList);
  const isLeading = usePairing()?.self.ceo === true;
  const shown = data
    .filter(({ status }) => status !== 'revoked' && status !== 'pairing')
    .sort((a, b) => Number(b.self) - Number(a.self) || order[a.kind] - order[b.kind] || a.name.localeCompare(b.name));
  return (
    <>
      <AddDeviceSection />
      <SettingsGroup id="settings-devices" title="Devices" actions={<RemoveStaleButton devices={shown} />}>
        <ListState loading={loading} error={error} empty={shown.length === 0}>
          No devices
        </ListState>
        {shown.map((device) => (
          <DeviceRow key={device.id} device={device} mayRemove={isLeading && !device.self} />
        ))}
      </SettingsGroup>
    </>
  );
}
