import { useState } from 'preact/hooks';
import type { Result } from '../../../../common/methods/methods.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { Button } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canPickFolder, pickFolder } from './folder-choice.ts';

type Status = Result<'system.restoreStatus'>;

const maxListed = 5;

interface RestoreRowProps {
  status?: Status;
  reload(): Promise<void>;
}

export function RestoreRow({ status, reload }: RestoreRowProps) {
  const [busy, run] = useBusyAction();
  const { staged, kept, canRestart, backups = [] } = status ?? {};

  async function restore(path: string, title: string): Promise<void> {
    if (await agreesToRestore(title)) await run(() => stage(path, reload));
  }

  return (
    <SettingsRow
      label="Restore"
      hint={restoreHint(status)}
      below={
        !staged && (
          <>
            {backups.slice(0, maxListed).map(({ path, createdAt }) => (
              <div key={path} class="line" title={path}>
                <span class="grow">Backup of {fullTime(createdAt)}</span>
                <Button
                  busy={busy}
                  aria-label={`Restore the backup of ${fullTime(createdAt)}`}
                  onClick={() => restore(path, `Restore the backup of ${fullTime(createdAt)}?`)}
                >
                  Restore
                </Button>
              </div>
            ))}
            <RestoreForm onStaged={reload} />
          </>
        )
      }
    >
      {staged && (
        <>
          <Button busy={busy} onClick={() => run(() => rpc.call('system.cancelRestore').then(reload))}>
            Cancel
          </Button>
          <Button
            variant="primary"
            disabled={!canRestart || busy}
            onClick={() => runOrNotify(() => rpc.call('system.restartRuntime'), 'Could not restart')}
          >
            Restart now
          </Button>
        </>
      )}
      {!staged && kept && (
        <Button busy={busy} onClick={() => restore(kept.path, `Go back to the data from before ${fullTime(kept.at)}?`)}>
          Undo last restore
        </Button>
      )}
    </SettingsRow>
  );
}

function agreesToRestore(title: string): Promise<boolean> {
  return confirmDialog({
    title,
    body: 'All current data is replaced at the next start. A copy of it stays in the data folder.',
    confirmLabel: 'Restore',
    danger: true,
  });
}

async function stage(path: string, onStaged: () => Promise<void>): Promise<void> {
  await rpc.call('system.restore', { path });
  await onStaged();
}

function RestoreForm({ onStaged }: { onStaged(): Promise<void> }) {
  const [folder, setFolder] = useState('');
  const [busy, run] = useBusyAction();
  const path = folder.trim();

  async function restore(event: Event): Promise<void> {
    event.preventDefault();
    if (!path) return;
    if (await agreesToRestore('Restore from backup?')) await run(() => stage(path, onStaged));
  }

  return (
    <form class="line" onSubmit={restore}>
      <TextInput
        class="grow"
        aria-label="Backup folder"
        placeholder={canPickFolder ? 'Backup folder' : 'Backup folder on your PC'}
        spellcheck={false}
        value={folder}
        onChange={setFolder}
      />
      {canPickFolder && (
        <Button onClick={async () => setFolder((await pickFolder('restore')) ?? folder)}>Choose…</Button>
      )}
      <Button type="submit" busy={busy} disabled={!path}>
        Restore
      </Button>
    </form>
  );
}

function restoreHint({ staged, last, canRestart }: Partial<Status> = {}): string {
  if (staged) return `Ready: ${staged.path}${canRestart ? '' : ' · Stop Tamsel and start it again to restore'}`;
  if (last?.ok) {
    const missing = last.missingFiles ? ` · ${countOf(last.missingFiles, 'stored file')} missing in that backup` : '';
    return `Restored ${fullTime(last.at)} from ${last.from}${missing}`;
  }
  if (last) {
    return `Last restore was not applied (${fullTime(last.at)}): ${last.error ?? 'the data stayed as it was'}`;
  }
  return 'On another PC, sign in again and enter secrets again – they stay bound to this one';
}
