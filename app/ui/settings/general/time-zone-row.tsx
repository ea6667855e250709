import { useMemo } from 'preact/hooks';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Select } from '../../controls/select/select.tsx';
import { zoneLabel } from '../../data/zone-names.ts';
import { saveSettings } from '../save-settings.ts';

export function TimeZoneRow({ zone, editable }: { zone: string; editable: boolean }) {
  const options = useMemo(() => zoneOptions(zone), [zone]);
  return (
    <SettingsRow label="Time zone" hint="Calendars, routines and quiet hours go by it">
      <Select
        native
        label="Time zone"
        value={zone}
        options={options}
        disabled={!editable}
        onChange={(timezone) => saveSettings({ profile: { timezone } })}
      />
    </SettingsRow>
  );
}

/** The browser may not list the zone that is set: some have several names. */
function zoneOptions(zone: string) {
  const zones = new Set(['UTC', zone, ...Intl.supportedValuesOf('timeZone')]);
  return Array.from(zones, (value) => ({ value, label: zoneLabel(value) })).sort((a, b) =>
    a.label.localeCompare(b.label),
  );
}
