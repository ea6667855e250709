import './add-source-row.css';
import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { tryParseUrl, withScheme } from '../../../../common/web-hosts.ts';
import { maxCalendarName } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { calendarSourceList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { SecretInput } from '../../secrets/secret-input.tsx';

export function AddIcsRow() {
  const [link, setLink] = useState('');
  const [name, setName] = useState('');
  const linkUsable = isPlainAddress(link, /^(https?|webcals?):$/);
  return (
    <AddSourceRow
      label="Add calendar by link (ICS)"
      hint={
        link.trim() && !linkUsable
          ? 'Give the whole link, from https:// or webcal:// on, without a login in it.'
          : 'Read only. In Google Calendar: Settings › your calendar › Secret address in iCal format.'
      }
      ready={linkUsable}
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
      hint={
        serverUsable
          ? 'iCloud: account.apple.com › Sign-In and Security › App-Specific Passwords. Nextcloud: give the server address.'
          : 'Give the server address as https://cloud.example.com.'
      }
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

interface AddSourceRowProps {
  label: string;
  hint: string;
  ready: boolean;
  add(): Promise<unknown>;
  onAdded(): void;
  /** The inputs. */
  children: ComponentChildren;
}

/** Adds a calendar; why that failed stands in the hint's place. */
function AddSourceRow({ label, hint, ready, add, onAdded, children }: AddSourceRowProps) {
  const [failure, setFailure] = useState<string>();
  const [busy, run] = useBusyAction();

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    if (!ready) return;
    setFailure(undefined);
    await run(async () => {
      try {
        await add();
      } catch (error) {
        return setFailure(errorText(error));
      }
      onAdded();
      await calendarSourceList.reload();
    });
  }

  const problem = failure && (
    <span class="toned tone-error" role="alert">
      {failure}
    </span>
  );
  return (
    <SettingsRow stack label={label} hint={problem || hint}>
      <form onSubmit={submit}>
        <fieldset class="add-source" disabled={busy}>
          {children}
          <Button large type="submit" busy={busy} disabled={!ready}>
            {busy ? 'Adding…' : 'Add'}
          </Button>
        </fieldset>
      </form>
    </SettingsRow>
  );
}
