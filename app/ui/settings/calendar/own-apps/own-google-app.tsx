import { useState } from 'preact/hooks';
import { settingPatterns } from '../../../../../common/settings/patterns.ts';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { settingsValue, updateSettings } from '../../../data/settings.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { changeSecretValue } from '../../../secrets/change-secret-value.ts';
import { SecretField } from '../../../secrets/secret-input.tsx';
import { OwnAppRow } from './own-app-row.tsx';

const idEnding = '.apps.googleusercontent.com';

export function OwnGoogleApp() {
  return (
    <OwnAppRow
      label="Use your own Google app"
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
        label="Client secret"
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
