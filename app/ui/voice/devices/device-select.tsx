import { Select } from '../../controls/select/select.tsx';
import type { DeviceChoice } from './device-chooser.ts';
import type { RecordingKind } from './recording-kind.ts';

interface DeviceSelectProps {
  kind: RecordingKind;
  choice?: DeviceChoice;
  onChoose(id: string): void;
}

/** Nothing where there is no choice. */
export function DeviceSelect({ kind, choice, onChoose }: DeviceSelectProps) {
  if (!choice || choice.devices.length < 2) return null;
  const { devices, selected, added } = choice;
  return (
    <>
      {added !== undefined && added === selected && <small role="status">New camera found</small>}
      <Select
        class="device-select"
        label={kind === 'audio' ? 'Microphone' : 'Camera'}
        placeholder="System default"
        value={selected}
        options={devices.map(({ id, label }) => ({ value: id, label }))}
        onChange={onChoose}
      />
    </>
  );
}
