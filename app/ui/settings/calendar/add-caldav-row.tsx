import { useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { SecretInput } from '../../secrets/secret-input.tsx';
import { isPlainAddress } from './add-ics-row.tsx';
import { useAddSource } from './use-add-source.ts';
import './add-source-row.css';

export function AddCaldavRow() {
  const [address, setAddress] = useState('');
  const [password, setPassword] = useState('');
  const [server, setServer] = useState('');
  const { busy, failure, add } = useAddSource();
  const usable =
    address.trim().length >= 3 && password !== '' && (!server.trim() || isPlainAddress(server, /^https:$/));

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    if (!usable) return;
    const sent = { address: address.trim(), password, server: server.trim() || undefined };
    const added = await add(() => rpc.call('calendar.addCaldav', sent));
    setPassword('');
    if (!added) return;
    setAddress('');
    setServer('');
  }

  return (
    <SettingsRow
      stack
      label="Add CalDAV account (iCloud, Fastmail, Nextcloud …)"
      hint={
        failure ? (
          <span class="toned tone-error" role="alert">
            {failure}
          </span>
        ) : (
          'iCloud: account.apple.com › Sign-In and Security › App-Specific Passwords. Nextcloud: give the server address.'
        )
      }
    >
      <form class="add-source" onSubmit={submit}>
        <TextInput
          class="wide"
          aria-label="CalDAV address"
          placeholder="anna@icloud.com"
          maxLength={254}
          spellcheck={false}
          disabled={busy}
          value={address}
          onChange={setAddress}
        />
        <SecretInput
          aria-label="App password"
          placeholder="App password"
          maxLength={500}
          disabled={busy}
          value={password}
          onChange={setPassword}
        />
        <TextInput
          type="url"
          aria-label="Server (optional)"
          placeholder="Server (optional)"
          disabled={busy}
          value={server}
          onChange={setServer}
        />
        <Button large type="submit" busy={busy} disabled={!usable}>
          {busy ? 'Adding…' : 'Add'}
        </Button>
      </form>
    </SettingsRow>
  );
}
