import { useState } from 'preact/hooks';
import { normalizeRelayUrl } from '../../../../../common/devices/relay-url.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { SettingsInput } from '../../../controls/fields/settings-input.tsx';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { usePairing, useRelay } from '../../../data/devices.ts';
import { settingsValue, updateSettings } from '../../../data/settings.ts';
import { hostedShell } from '../../../foundation/hosts.ts';
import { saveSettings } from '../../save-settings.ts';
import { encryptionNote, meetingServerHint, phoneHint } from './connection-texts.ts';
import { OwnServerDialog } from './own-server-dialog.tsx';

/** How the company's devices find each other. */
export function ConnectionSection() {
  const relay = useRelay();
  const pairing = usePairing();
  const now = useNow(minuteMs);
  const [isExplaining, setExplaining] = useState(false);
  const devices = settingsValue.value?.devices;
  const address = devices?.relay ?? '';
  const openToNetwork = settingsValue.value?.pwa.enabled === true && settingsValue.value.pwa.bind === 'lan';
  return (
    <SettingsGroup id="settings-connection" title="Connection" hint={encryptionNote(relay ?? {}, openToNetwork)}>
      <SwitchRow
        label="Accept join requests"
        hint="Devices that enter a code may ask here; a person accepts each one"
        checked={pairing?.self.findable ?? devices?.findable ?? true}
        onChange={(findable) => saveSettings({ devices: { findable } })}
      />
      <SwitchRow
        label="Wake while closed"
        hint="While Tamsel is closed, a small helper waits so Wake from another device and scheduled work start it again"
        checked={devices?.wakeHelper ?? true}
        onChange={(wakeHelper) => saveSettings({ devices: { wakeHelper } })}
      />
      <SettingsRow label="Meeting server" hint={meetingServerHint(address, relay, now)}>
        <SettingsInput
          label="Meeting server"
          type="url"
          placeholder="wss://…"
          value={address}
          disabled={!devices}
          onCommit={(text) => runOrNotify(() => saveAddress(text), 'Address not saved')}
        />
      </SettingsRow>
      <SettingsRow label="Your own meeting server" hint="Run it yourself, then nothing goes through ours">
        <Button onClick={() => setExplaining(true)}>Set up</Button>
      </SettingsRow>
      {hostedShell && (
        <SettingsRow
          label="This iPhone"
          hint="Via the meeting server – encrypted end to end, the server only passes sealed data on"
        />
      )}
      {relay?.phones?.map((phone) => (
        <SettingsRow key={phone.deviceId} label={phone.name} hint={phoneHint(phone, now)} />
      ))}
      <OwnServerDialog open={isExplaining} meet={relay?.meet} onClose={() => setExplaining(false)} />
    </SettingsGroup>
  );
}

interface SwitchRowProps {
  label: string;
  hint: string;
  checked: boolean;
  onChange(on: boolean): unknown;
}

function SwitchRow({ label, hint, checked, onChange }: SwitchRowProps) {
  return (
    <SettingsRow label={label} hint={hint}>
      <Switch label={label} checked={checked} disabled={!settingsValue.value} onChange={onChange} />
    </SettingsRow>
  );
}

async function saveAddress(text: string): Promise<void> {
  const relay = text.trim() && normalizeRelayUrl(text);
  if (relay === undefined) throw new Error('A meeting server address looks like wss://host');
  await updateSettings({ devices: { relay } });
}
