import { useState } from 'preact/hooks';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { Button } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { useAddSource } from './use-add-source.ts';
import './add-source-row.css';

export function AddIcsRow() {
  const [link, setLink] = useState('');
  const [name, setName] = useState('');
  const { busy, failure, add } = useAddSource();
  const usable = isPlainAddress(link, /^(https?|webcals?):$/);

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    if (!usable) return;
    const sent = { url: link.trim(), label: name.trim() || undefined };
    if (!(await add(() => rpc.call('calendar.addIcs', sent)))) return;
    setLink('');
    setName('');
  }

  return (
    <SettingsRow
      stack
      label="Add calendar by link (ICS)"
      hint={
        failure ? (
          <span class="toned tone-error" role="alert">
            {failure}
          </span>
        ) : (
          'Read only. In Google Calendar: Settings › your calendar › Secret address in iCal format.'
        )
      }
    >
      <form class="add-source" onSubmit={submit}>
        <TextInput
          class="wide"
          type="url"
          aria-label="Calendar link"
          placeholder="https://… or webcal://…"
          disabled={busy}
          value={link}
          onChange={setLink}
        />
        <TextInput
          aria-label="Calendar name"
          placeholder="Name (optional)"
          maxLength={80}
          disabled={busy}
          value={name}
          onChange={setName}
        />
        <Button large type="submit" busy={busy} disabled={!usable}>
          {busy ? 'Adding…' : 'Add'}
        </Button>
      </form>
    </SettingsRow>
  );
}

/** It names a host, and carries no login. */
export function isPlainAddress(text: string, schemes: RegExp): boolean {
  const url = tryParseUrl(text.trim());
  return url !== undefined && schemes.test(url.protocol) && url.host !== '' && !url.username && !url.password;
}
