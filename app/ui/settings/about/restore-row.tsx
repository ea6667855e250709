import { useState } from 'preact/hooks';
import type { Result } from '../../../../common/methods/methods.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { askChoice, confirmDialog } from '../../controls/layers/ask.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { MoreButton } from '../../controls/more-button.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isOnPc } from '../../foundation/platform.ts';
import { canPickFolder, pickFolder } from './folder-choice.ts';

type Status = Result<'system.restoreStatus'>;

const listedAtOnce = 5;

interface RestoreRowProps {
  status?: Status;
  reload(): Promise<void>;
}

export function RestoreRow({ status, reload }: RestoreRowProps) {
  const [busy, run] = useBusyAction();
  const [count, setCount] = useState(listedAtOnce);
  const { staged, kept, canRestart, backups = [], replaced = [] } = status ?? {};

  async function restore(path: string, title: string): Promise<void> {
    const how = await askHow(title, status);
    if (how) await run(() => rpc.call('system.restore', { path, ...how }).then(reload));
  }

  async function deleteReplaced(path: string, at: number): Promise<void> {
    const undone = path === kept?.path ? ' You can then no longer undo the last restore.' : '';
    const sure = await confirmDialog({
      title: `Delete the data from before ${fullTime(at)}?`,
      body: `A restore replaced it. What was done between the backup and that restore may be nowhere else.${undone}`,
      confirmLabel: 'Delete',
      danger: true,
    });
    if (sure) await run(() => rpc.call('system.deleteReplaced', { path }).then(reload));
  }

  return (
    <SettingsRow
      label="Restore"
      hint={restoreHint(status)}
      below={
        !staged && (
          <>
            {backups.slice(0, count).map(({ path, createdAt }) => (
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
            {backups.length > count && <MoreButton onClick={() => setCount(count + listedAtOnce)} />}
            {replaced.map(({ path, at, bytes }) => (
              <div key={path} class="line" title={path}>
                <span class="grow">
                  Data from before {fullTime(at)} · {byteSizeText(bytes)}
                </span>
                <Button
                  busy={busy}
                  aria-label={`Delete the data from before ${fullTime(at)}`}
                  onClick={() => deleteReplaced(path, at)}
                >
                  Delete
                </Button>
              </div>
            ))}
            <RestoreForm busy={busy} onRestore={(path) => restore(path, 'Restore from backup?')} />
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

const allReplaced = 'All current data is replaced at the next start. A copy of it stays in the data folder.';

/** What changed since the backup is on the other PCs, too, and only the person knows whether it was an accident. */
async function askHow(
  title: string,
  { others, colleaguesFollow }: Partial<Status> = {},
): Promise<{ whole?: true } | undefined> {
  const names = listText(others?.names ?? []);
  if (!others?.mayPutBack) {
    const note = colleaguesFollow
      ? 'Chats in which colleagues have written since the backup stay as they are now, and so do tasks that they made or finished.'
      : names && `Changes since the backup return from ${names}, deletions too.`;
    return (await confirmDialog({ title, body: allReplaced, note, confirmLabel: 'Restore', danger: true }))
      ? {}
      : undefined;
  }
  const chosen = await askChoice({
    title,
    body: allReplaced,
    choices: [
      {
        value: 'whole',
        label: 'Put the whole company back',
        hint: `Chats, tasks, agents and files become as in the backup on ${names}, too, and deleted ones return. What is new or finished since stays, and removed people and devices stay removed.`,
      },
      {
        value: 'later',
        label: 'Let later changes return',
        hint: `What changed since the backup comes back from ${names}, deletions too.`,
      },
    ],
    confirmLabel: 'Restore',
    danger: true,
  });
  return chosen === undefined ? undefined : chosen === 'whole' ? { whole: true } : {};
}

function RestoreForm({ busy, onRestore }: { busy: boolean; onRestore(path: string): Promise<void> }) {
  const [folder, setFolder] = useState('');
  const path = folder.trim();

  function restore(event: Event): void {
    event.preventDefault();
    if (path) void onRestore(path);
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

function restoreHint({ staged, last, canRestart, others }: Partial<Status> = {}): string {
  if (staged) return `Ready: ${staged.path}${canRestart ? '' : ' · Stop Tamsel and start it again to restore'}`;
  if (last?.ok) {
    const missing = last.missingFiles ? ` · ${countOf(last.missingFiles, 'stored file')} missing in that backup` : '';
    const elsewhere = others && (last.whole ? ' · On your other PCs, too' : ' · Later changes return from other PCs');
    return `Restored ${fullTime(last.at)} from ${last.from}${missing}${elsewhere ?? ''}`;
  }
  if (last) {
    return `Last restore was not applied (${fullTime(last.at)}): ${last.error ?? 'the data stayed as it was'}`;
  }
  return `On another PC, sign in again and enter secrets again – they stay bound to ${isOnPc ? 'this one' : 'the first'}`;
}
