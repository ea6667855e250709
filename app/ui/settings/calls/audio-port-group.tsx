import { useEffect, useState } from 'preact/hooks';
import type { Result, Sent } from '../../../../common/methods/methods.ts';
import { callErrorText } from '../../calls/state/call-errors.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { writeClipboard } from '../../controls/clipboard.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { canEditSettings } from '../settings-lock.ts';
import { saveCallSettings } from './save-call-settings.ts';

interface Port {
  answer?: Result<'calls.audioPort'>;
  /** Why it is not known. */
  note?: string;
}

/** Where other programs on the PC send and hear a call's sound. */
export function AudioPortGroup({ on }: { on: boolean }) {
  const [{ answer, note }, setPort] = useState<Port>({});
  useEffect(() => {
    setPort({});
    if (on) void ask();
  }, [on]);
  if (!canCall('calls.audioPort')) return null;

  async function ask(asked: Sent<'calls.audioPort'> = {}): Promise<string | undefined> {
    try {
      const port = await rpc.call('calls.audioPort', asked);
      setPort({ answer: port.on ? port : undefined });
      return port.token;
    } catch (error) {
      setPort((before) => ({ ...before, note: callErrorText(error) }));
      return undefined;
    }
  }

  const copy = (text = '') => runOrNotify(() => writeClipboard(text), 'Not copied');
  const { url, token } = (on && answer) || {};
  const copyToken = async () => {
    const given = token ?? (await ask({ token: true }));
    if (given) await copy(given);
  };
  return (
    <SettingsGroup
      title="Connect other apps (Audio Port)"
      hint={pcText("Other apps on this PC can send and hear a call's audio – only from this PC, only with the token")}
    >
      <SettingsRow label="Audio Port" hint={on ? note : undefined}>
        <Switch
          label="Audio Port"
          checked={on}
          disabled={!canEditSettings()}
          onChange={(audioPort) => saveCallSettings({ audioPort })}
        />
      </SettingsRow>
      {url && (
        <SettingsRow label="Address" hint={url}>
          <Button variant="ghost" onClick={() => copy(url)}>
            Copy
          </Button>
        </SettingsRow>
      )}
      {url && (
        <SettingsRow label="Token" hint="••••••••">
          {session.value?.kind === 'owner' && (
            <Button variant="ghost" onClick={copyToken}>
              Copy
            </Button>
          )}
          <Button variant="ghost" onClick={() => ask({ rotate: true })}>
            New token
          </Button>
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}
