import type { RingMode } from '../../../../common/settings/choices.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Select } from '../../controls/select/select.tsx';
import { deviceList } from '../../data/devices.ts';
import { deviceNames } from '../../data/namesakes.ts';
import { ListState } from '../list-state.tsx';
import { canEditSettings } from '../settings-lock.ts';
import { saveCallSettings } from './save-call-settings.ts';

const modes: { value: RingMode; label: string }[] = [
  { value: 'sound', label: 'Ring with sound' },
  { value: 'display', label: 'Display only' },
  { value: 'never', label: 'Never' },
];

const kinds = { pc: 'PC', phone: 'Phone', browser: 'Browser' };

/** A phone may have joined by its browser, which rings as well. Those of colleagues never do. */
export function DeviceRingRows({ devices = {} }: { devices?: Record<string, RingMode> }) {
  const { data, error, loading } = useList(deviceList);
  if (error || loading) return <ListState error={error} loading={loading} />;
  const owner = data.find(({ self }) => self)?.user;
  const listed = data.filter(({ user, status }) => user === owner && status !== 'revoked');
  if (listed.length === 0)
    return <SettingsRow label={<span class="muted">Your devices show here once they are connected.</span>} />;
  const names = deviceNames(listed);
  return (
    <>
      {listed.map(({ id, kind, asks }) => (
        <SettingsRow key={id} label={names.get(id)} hint={asks ? `${kinds[kind]} · you use it now` : kinds[kind]}>
          <Select
            label={`Ringing on ${names.get(id)}`}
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
