import type { RingMode } from '../../../../common/settings/choices.ts';
import { Loading } from '../../controls/empty-state.tsx';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Select } from '../../controls/select/select.tsx';
import { deviceList } from '../../data/devices.ts';
import { canEditSettings } from '../settings-lock.ts';
import { saveCallSettings } from './save-call-settings.ts';

const modes: { value: RingMode; label: string }[] = [
  { value: 'sound', label: 'Ring with sound' },
  { value: 'display', label: 'Display only' },
  { value: 'never', label: 'Never' },
];

export function DeviceRingRows({ devices = {} }: { devices?: Record<string, RingMode> }) {
  const { data, loading } = useList(deviceList);
  if (loading) return <Loading />;
  const listed = data.filter(({ kind, status }) => kind !== 'browser' && status !== 'revoked');
  if (listed.length === 0)
    return <SettingsRow label={<span class="muted">Your devices show here once they are connected.</span>} />;
  return (
    <>
      {listed.map(({ id, name, kind }) => (
        <SettingsRow key={id} label={name} hint={kind === 'phone' ? 'Phone' : 'PC'}>
          <Select
            label={`Ringing on ${name}`}
            value={devices[id] ?? 'sound'}
            options={modes}
            disabled={!canEditSettings()}
            onChange={(mode) => saveCallSettings({ devices: { ...devices, [id]: mode } })}
          />
        </SettingsRow>
      ))}
    </>
  );
}
