import { useState } from 'preact/hooks';
import { tryParseUrl, withScheme } from '../../../../common/web-hosts.ts';
import { maxCalendarName } from '../../../../common/written-limits.ts';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { SecretInput } from '../../secrets/secret-input.tsx';
import { AddSourceRow } from './add-source-row.tsx';

export function AddIcsRow() {
  const [link, setLink] = useState('');
  const [name, setName] = useState('');
  return (
    <AddSourceRow
      label="Add calendar by link (ICS)"
      hint="Read only. In Google Calendar: Settings › your calendar › Secret address in iCal format."
      ready={isPlainAddress(link, /^(https?|webcals?):$/)}
      add={() => rpc.call('calendar.addIcs', { url: link.trim(), label: name.trim() || undefined })}
      onAdded={() => {
        setLink('');
        setName('');
      }}
    >
      <TextInput
        type="url"
        aria-label="Calendar link"
        placeholder="https://… or webcal://…"
        value={link}
        onChange={setLink}
      />
      <TextInput
        aria-label="Calendar name"
        placeholder="Name (optional)"
        maxChars={maxCalendarName}
        value={name}
        onChange={setName}
      />
    </AddSourceRow>
  );
}

export function AddCaldavRow() {
  const [address, setAddress] = useState('');
  const [password, setPassword] = useState('');
  const [server, setServer] = useState('');
  const serverUsable = !server.trim() || isPlainAddress(withScheme(server.trim()), /^https:$/);
  const account = { address: address.trim(), password, server: server.trim() || undefined };
  return (
    <AddSourceRow
      label="Add CalDAV account (iCloud, Fastmail, Nextcloud …)"
      hint="iCloud: account.apple.com › Sign-In and Security › App-Specific Passwords. Nextcloud: give the server address."
      ready={account.address.length >= 3 && password !== '' && serverUsable}
      add={() => rpc.call('calendar.addCaldav', account).finally(() => setPassword(''))}
      onAdded={() => {
        setAddress('');
        setServer('');
      }}
    >
      <TextInput
        aria-label="CalDAV address"
        placeholder="anna@icloud.com"
        spellcheck={false}
        value={address}
        onChange={setAddress}
      />
      <SecretInput aria-label="App password" placeholder="App password" value={password} onChange={setPassword} />
      <TextInput
        inputMode="url"
        aria-label="Server (optional)"
        placeholder="Server (optional)"
        value={server}
        onChange={setServer}
      />
    </AddSourceRow>
  );
}

/** It names a host, and carries no login. */
function isPlainAddress(text: string, schemes: RegExp): boolean {
  const url = tryParseUrl(text.trim());
  return url !== undefined && schemes.test(url.protocol) && url.host !== '' && !url.username && !url.password;
}
