import { signal } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { settingPatterns } from '../../../../../common/settings/patterns.ts';
import { Button } from '../../../controls/button.tsx';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { settingsValue, updateSettings } from '../../../data/settings.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { changeSecretValue } from '../../../secrets/change-secret-value.ts';
import { SecretField } from '../../../secrets/secret-input.tsx';
import { settingsQuery } from '../../search/settings-query.ts';
import { settingLabel } from '../../setting-rows.ts';
import { canEditSettings } from '../../settings-lock.ts';

const advancedOpen = signal(false);
const idEnding = '.apps.googleusercontent.com';
const sampleId = '00000000-0000-0000-0000-000000000000';

/** For a company that signs in with apps of its own. A search reaches into it. */
export function AdvancedCalendarApps() {
  const google = canEditSettings() && canCall('calendar.connectGoogle') && canCall('secrets.save');
  const microsoft = canEditSettings() && canCall('calendar.connectMicrosoft');
  if (!google && !microsoft) return null;
  const open = advancedOpen.value || settingsQuery.value.trim() !== '';
  return (
    <>
      <SettingsRow label="Your own Google or Microsoft app" hint="Use it instead of Tamsel's">
        <Button
          icon={open ? 'caret-down' : 'caret-right'}
          aria-expanded={open}
          onClick={() => (advancedOpen.value = !advancedOpen.value)}
        >
          Advanced
        </Button>
      </SettingsRow>
      {open && google && <OwnGoogleApp />}
      {open && microsoft && <OwnMicrosoftApp />}
    </>
  );
}

function OwnGoogleApp() {
  return (
    <OwnAppRow
      label={settingLabel('calendar.googleClientId')}
      needs="Client ID and secret of a Google Cloud desktop app"
      inUse={Boolean(settingsValue.value?.calendar?.googleClientId)}
    >
      {(onClose) => <GoogleAppForm onClose={onClose} />}
    </OwnAppRow>
  );
}

function GoogleAppForm({ onClose }: { onClose(): void }) {
  const { googleClientId: storedId = '', googleSecretId: secretId } = settingsValue.value?.calendar ?? {};
  const [typedId, setTypedId] = useState(storedId);
  const [secret, setSecret] = useState('');
  const clientId = typedId.trim();
  const valid = settingPatterns.googleClientId.test(clientId) && clientId.endsWith(idEnding) && clientId !== idEnding;
  const problem =
    clientId && !valid
      ? `Client IDs end in ${idEnding}`
      : clientId && !secret && !secretId
        ? 'Enter the client secret to save'
        : undefined;

  async function save(): Promise<void> {
    const googleSecretId = secret ? await saveSecret(secret, secretId) : undefined;
    await updateSettings({
      calendar: { googleClientId: clientId || null, ...(googleSecretId && { googleSecretId }) },
    });
  }

  return (
    <DialogForm
      note={problem}
      confirmLabel="Save"
      disabled={problem !== undefined || (clientId === storedId && !secret)}
      onConfirm={save}
      onClose={onClose}
    >
      <p>
        Google Cloud › Credentials › OAuth client ID of type “Desktop app”. While that app is in “Testing”, the sign-in
        ends after 7 days.
      </p>
      <TextField
        label="Client ID"
        autofocus
        placeholder={`…${idEnding}`}
        spellcheck={false}
        value={typedId}
        onChange={setTypedId}
      />
      <SecretField
        label={settingLabel('calendar.googleSecretId')}
        placeholder={secretId ? 'Secret saved' : undefined}
        value={secret}
        onChange={setSecret}
      />
    </DialogForm>
  );
}

async function saveSecret(value: string, id: string | undefined): Promise<string> {
  if (id && (await changeSecretValue(id, value))) return id;
  const label = 'Google Calendar client secret';
  const tags = ['used with oauth2.googleapis.com'];
  return (await rpc.call('secrets.save', { id, label, kind: 'api_key', value, tags })).id;
}

function OwnMicrosoftApp() {
  return (
    <OwnAppRow
      label={settingLabel('calendar.microsoftClientId')}
      needs="Client ID of a Microsoft Entra app (no secret)"
      inUse={Boolean(settingsValue.value?.calendar?.microsoftClientId)}
    >
      {(onClose) => <MicrosoftAppForm onClose={onClose} />}
    </OwnAppRow>
  );
}

function MicrosoftAppForm({ onClose }: { onClose(): void }) {
  const stored = settingsValue.value?.calendar?.microsoftClientId ?? '';
  const [typed, setTyped] = useState(stored);
  const clientId = typed.trim();
  const valid = !clientId || settingPatterns.microsoftClientId.test(clientId);
  return (
    <DialogForm
      note={valid ? undefined : `A client ID looks like ${sampleId}`}
      confirmLabel="Save"
      disabled={!valid || clientId === stored}
      onConfirm={() => updateSettings({ calendar: { microsoftClientId: clientId || null } })}
      onClose={onClose}
    >
      <p>
        Microsoft Entra › App registrations › Mobile and desktop applications, redirect http://127.0.0.1, permissions
        Calendars.ReadWrite, User.Read, offline_access
      </p>
      <TextField
        label="Application (client) ID"
        autofocus
        placeholder={sampleId}
        spellcheck={false}
        value={typed}
        onChange={setTyped}
      />
    </DialogForm>
  );
}

interface OwnAppRowProps {
  label: string;
  /** What it takes to set the app up. */
  needs: string;
  inUse: boolean;
  /** The dialog's form. */
  children(onClose: () => void): ComponentChildren;
}

function OwnAppRow({ label, needs, inUse, children }: OwnAppRowProps) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <SettingsRow label={label} hint={inUse ? 'In use for new connections' : needs}>
      <Button aria-haspopup="dialog" aria-label={`Set up: ${label}`} onClick={() => setOpen(true)}>
        Set up
      </Button>
      <Dialog open={open} width={520} title={label} onClose={close}>
        {open && children(close)}
      </Dialog>
    </SettingsRow>
  );
}
