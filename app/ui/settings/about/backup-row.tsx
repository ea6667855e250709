import { useState } from 'preact/hooks';
import type { BackupMade, CompanyBackup } from '../../../../common/records/company-backup.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { shortTime } from '../../controls/time-texts.ts';
import { deviceList } from '../../data/devices.ts';
import { withoutText } from '../../data/files/photos-and-files.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canPickFolder, pickFolder } from './folder-choice.ts';
import { openPcPath } from './open-pc-path.ts';

const contents =
  'A restorable snapshot with encrypted secrets and agents’ website logins, but no AI sign-ins and no files from the agents’ workspace; keep it private';

interface BackupRowProps {
  newest?: CompanyBackup;
  onSaved(): Promise<void>;
}

export function BackupRow({ newest, onSaved }: BackupRowProps) {
  const [saved, setSaved] = useState<BackupMade & { at: number }>();
  const [busy, run] = useBusyAction();
  const hasOthers = deviceList.use().some(({ kind, self, status }) => kind === 'pc' && !self && status === 'online');

  const shown = saved?.path ?? newest?.path;
  const backUp = (dir?: string) =>
    run(async () => {
      setSaved({ ...(await rpc.call('system.backup', { dir })), at: Date.now() });
      await onSaved();
    });
  async function backUpTo(): Promise<void> {
    const dir = await pickFolder('backup');
    if (dir) await backUp(dir);
  }

  return (
    <SettingsRow
      label="Back up"
      hint={
        busy && hasOthers
          ? 'Photos and files that only your other PCs have are copied here first'
          : saved
            ? `Saved ${shortTime(saved.at)} · ${byteSizeText(saved.bytes)} · ${lacksText(saved)}without the agents’ files in ${saved.leftOut}`
            : newest
              ? `Last backup ${shortTime(newest.createdAt)} · ${lacksText(newest)}${contents}`
              : contents
      }
    >
      <Button variant="ghost" disabled={!shown} onClick={() => shown && openPcPath(shown)}>
        Show in folder
      </Button>
      {canPickFolder && (
        <Button disabled={busy} onClick={backUpTo}>
          Back up to…
        </Button>
      )}
      <Button busy={busy} onClick={() => backUp()}>
        Back up
      </Button>
    </SettingsRow>
  );
}

function lacksText({ lacks }: Pick<CompanyBackup, 'lacks'>): string {
  return lacks ? `${withoutText(lacks)} · ` : '';
}
