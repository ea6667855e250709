import { useState } from 'preact/hooks';
import { settingPatterns } from '../../../../../common/settings/patterns.ts';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { settingsValue, updateSettings } from '../../../data/settings.ts';
import { OwnAppRow } from './own-app-row.tsx';

const sampleId = '00000000-0000-0000-0000-000000000000';

export function OwnMicrosoftApp() {
  return (
    <OwnAppRow
      label="Use your own Microsoft app"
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
