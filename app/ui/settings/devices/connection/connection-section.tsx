import { useState } from 'preact/hooks';
import { closedDoor } from '../../../../../common/devices/direct-links.ts';
import type { PhoneTraffic, RelayState } from '../../../../../common/devices/relay-state.ts';
import { normalizeRelayUrl } from '../../../../../common/devices/relay-url.ts';
import { byteSizeText } from '../../../../../common/sizes.ts';
import { dayMs, minuteMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { CopyBox } from '../../../controls/copy-box.tsx';
import { SettingsInput } from '../../../controls/fields/settings-input.tsx';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { runTimeLabel, shortTime } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { deviceList, usePairing, useRelay } from '../../../data/devices.ts';
import { systemInfo } from '../../../data/load/store-state.ts';
import { settingsValue, updateSettings } from '../../../data/settings.ts';
import { hostedShell } from '../../../foundation/hosts.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { saveSettings } from '../../save-settings.ts';
import { settingLabel } from '../../setting-rows.ts';

const ways = { direct: 'Direct', relay: 'Via the meeting server' };

/** How the company's devices find each other. */
export function ConnectionSection() {
  const relay = useRelay();
  const pairing = usePairing();
  const now = useNow(minuteMs);
  const [isExplaining, setExplaining] = useState(false);
  const devices = settingsValue.value?.devices;
  const noWakeHelper = systemInfo.value?.noWakeHelper;
  const address = devices?.relay ?? '';
  const self = deviceList.use().find((device) => device.self);
  const closed = devices && self && closedDoor(devices.peer, self.addresses);
  const openToNetwork = settingsValue.value?.pwa.enabled === true && settingsValue.value.pwa.bind === 'lan';
  return (
    <SettingsGroup id="settings-connection" title="Connection" hint={encryptionNote(relay ?? {}, openToNetwork)}>
      {closed && (
        <SettingsRow label="Direct links" hint={closedHint(closed)}>
          <Button onClick={() => saveSettings({ devices: { peer: 'lan' } })}>Allow in this network</Button>
        </SettingsRow>
      )}
      <SwitchRow
        label={settingLabel('devices.findable')}
        hint="Devices that enter a code may ask here; a person accepts each one"
        checked={pairing?.self.findable ?? devices?.findable ?? true}
        disabled={closed === 'off'}
        onChange={(findable) => saveSettings({ devices: { findable } })}
      />
      <SwitchRow
        label={settingLabel('devices.wakeHelper')}
        hint={`While Tamsel is closed, a small helper waits so Wake from another device and scheduled work start it again${noWakeHelper ? ' – in the desktop app' : ''}`}
        checked={!noWakeHelper && (devices?.wakeHelper ?? true)}
        disabled={noWakeHelper}
        onChange={(wakeHelper) => saveSettings({ devices: { wakeHelper } })}
      />
      <SettingsRow label={settingLabel('devices.relay')} hint={meetingServerHint(address, relay, now)}>
        <SettingsInput
          label={settingLabel('devices.relay')}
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
  disabled?: boolean;
  onChange(on: boolean): unknown;
}

function SwitchRow({ label, hint, checked, disabled = false, onChange }: SwitchRowProps) {
  return (
    <SettingsRow label={label} hint={hint} disabled={disabled}>
      <Switch label={label} checked={checked} disabled={disabled || !settingsValue.value} onChange={onChange} />
    </SettingsRow>
  );
}

function closedHint(closed: ReturnType<typeof closedDoor>): string {
  return closed === 'off'
    ? pcText('Off: nothing new joins at this PC, and your other devices link with it only when it reaches them')
    : pcText('Only over Tailscale, where this PC has no address: start Tailscale, or allow this network');
}

async function saveAddress(text: string): Promise<void> {
  const relay = text.trim() && normalizeRelayUrl(text);
  if (relay === undefined) throw new Error('A meeting server address looks like wss://host');
  await updateSettings({ devices: { relay } });
}

/** Browsers are the exception: for them, the home network has no HTTPS. */
function encryptionNote(state: Pick<RelayState, 'relayed' | 'phones'>, browsersInNetwork: boolean): string {
  const note = linkNote(state);
  if (!browsersInNetwork) return note;
  return `${note.replace(/[^.]$/, '$&.')} Only browsers in your network connect without encryption (plain http), so they open no files and no secrets.`;
}

function linkNote({ relayed = [], phones = [] }: Pick<RelayState, 'relayed' | 'phones'>): string {
  const isDirect = phones.some(({ via }) => via === 'direct');
  const isRelayed = relayed.length > 0 || phones.some(({ via }) => via === 'relay');
  if (isDirect && isRelayed)
    return 'End-to-end encrypted, directly device to device where the network allows – right now partly through the meeting server, which only passes sealed data on';
  if (isRelayed)
    return 'End-to-end encrypted. Right now your devices connect through the meeting server, which only passes sealed data on and cannot read it.';
  if (isDirect)
    return 'End-to-end encrypted, directly device to device. The meeting server only helps your devices find each other.';
  return 'End-to-end encrypted, directly device to device or through the meeting server when no direct way works. The meeting server cannot read it.';
}

/** An address just emptied counts at once, whatever the old connection still says. */
export function meetingServerHint(address: string, state: RelayState | undefined, now: number): string {
  if (!address || state?.status === 'off')
    return 'Off · devices in other networks find each other there by their codes';
  if (state?.status === 'error') return state.error ? `Not connected: ${state.error}` : 'Not connected';
  if (state?.status !== 'connected') return 'Connecting…';
  const { peersOnline = 0, held } = state;
  const pcs = peersOnline === 1 ? '1 linked PC' : `${peersOnline} linked PCs`;
  return `Connected · ${pcs} online there${heldNote(held, now)}`;
}

/** The server counts its days in UTC. */
function heldNote(held: RelayState['held'], now: number): string {
  const nextDay = (Math.floor(now / dayMs) + 1) * dayMs;
  if (held === 'quota')
    return ` · fallback at today’s limit, direct only until ${runTimeLabel(nextDay, now)} at the latest`;
  return held === 'off' ? ' · fallback paused, direct only' : '';
}

export function phoneHint({ via, direct, relay, since }: PhoneTraffic, now: number): string {
  const period = since <= new Date(now).setHours(0, 0, 0, 0) ? 'today' : `since ${shortTime(since, now)}`;
  const way = via ? ways[via] : 'Not connected';
  return `${way} · ${byteSizeText(direct)} direct, ${byteSizeText(relay)} via the meeting server ${period}`;
}

interface DialogProps {
  open: boolean;
  /** The meeting server that lies beside the PC's app. */
  meet: RelayState['meet'];
  onClose(): void;
}

function OwnServerDialog({ open, meet, onClose }: DialogProps) {
  return (
    <Dialog open={open} title="Your own meeting server" width={520} onClose={onClose}>
      <div class="stack">
        <p>
          The meeting server only passes addresses between your devices, and their encrypted traffic when no direct path
          works. Run it yourself and nothing of it goes through ours.
        </p>
        <h3>On a PC or server you run</h3>
        {meet ? (
          <>
            <p>{pcText('The server ships with Tamsel. This line starts it on this PC, on port 8787:')}</p>
            <CopyBox text={meetCommand(meet)} />
          </>
        ) : (
          <p>
            Install Tamsel on that machine; the server ships with it as <code>meet</code>.
          </p>
        )}
        <h3>Then</h3>
        <p>
          On your own network, enter <code>ws://</code> and the PC’s address with port 8787 as the meeting server on
          every device. Over the internet, put a TLS proxy such as Caddy in front of it and enter its{' '}
          <code>wss://</code> address. A phone keeps the server it was paired over: pair it again after the change.
        </p>
      </div>
      <DialogActions>
        <Button large variant="primary" autofocus onClick={onClose}>
          Done
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** The line for a terminal of the PC on which the meeting server lies. */
export function meetCommand({ program, file }: NonNullable<RelayState['meet']>): string {
  const [start, quote] = program.includes('\\') ? ["$env:RELAY_PORT='8787'; &", "''"] : ['RELAY_PORT=8787', "'\\''"];
  return [start, ...[program, file].map((path) => `'${path.replaceAll("'", quote)}'`)].join(' ');
}
