import { useEffect, useState } from 'preact/hooks';
import { exportInParts } from '../../../../common/chats/export-in-parts.ts';
import type { ChatExport } from '../../../../common/chats/method-answers.ts';
import { errorText } from '../../../../common/errors.ts';
import type { BackupMade, CompanyBackup, LastBackup } from '../../../../common/records/company-backup.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { shortTime } from '../../controls/time-texts.ts';
import { chatList } from '../../data/chats/chat-store.ts';
import { useOnThisPc } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { missingFiles, withoutText } from '../../data/files/photos-and-files.ts';
import { systemInfo, updateState } from '../../data/load/store-state.ts';
import { preferences } from '../../data/settings.ts';
import { isOwnPc } from '../../data/whose-pcs.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { entryMenu, openDataEntry } from '../open-data-entry.ts';
import { saveSettings } from '../save-settings.ts';
import { settingLabel } from '../setting-rows.ts';
import { canPickFolder, pickFolder } from './folder-choice.ts';
import { openPcPath } from './open-pc-path.ts';
import { RestoreRow } from './restore-row.tsx';
import { installHint, restartHint, updateAction, updateStatusText } from './update-texts.ts';

const backupHint =
  'A restorable snapshot with encrypted secrets and agents’ website logins, but no AI sign-ins and no files from the agents’ workspace; keep it private';

const settingsFile = 'settings.json';

export function AboutPage() {
  return (
    <>
      <SettingsGroup id="settings-about" title="Tamsel">
        <VersionRow />
        <AutoDownloadRow />
      </SettingsGroup>
      <SettingsGroup id="settings-data" title="Your data">
        {canCall('system.root') && <DataFolderRows />}
        {canCall('system.backup') && <BackupRows />}
        {canCall('chats.export') && <ChatExportRow />}
      </SettingsGroup>
    </>
  );
}

function BackupRows() {
  const { data: status, reload } = useLoad(() => rpc.call('system.restoreStatus'), []);
  // A runtime that has started again may just have restored.
  useEffect(() => rpc.onOpen(reload), []);
  return (
    <>
      <BackupRow last={status?.lastBackup} onSaved={reload} />
      <RestoreRow status={status} reload={reload} />
    </>
  );
}

interface BackupRowProps {
  last?: LastBackup;
  onSaved(): Promise<void>;
}

function BackupRow({ last, onSaved }: BackupRowProps) {
  const [saved, setSaved] = useState<BackupMade & { at: number }>();
  const [busy, run] = useBusyAction();
  const onThisPc = useOnThisPc();
  const hasOthers = deviceList.use().some((device) => isOwnPc(device) && !device.self && device.status === 'online');

  const shown = saved?.path ?? (last?.away ? undefined : last?.path);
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
            : last
              ? `Last backup${onThisPc} ${shortTime(last.createdAt)}${last.away ? `, in ${last.path}, which is not there now` : ''} · ${lacksText(last)}${backupHint}`
              : backupHint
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

function ChatExportRow() {
  const [done, setDone] = useState<ChatExport>();
  const [busy, run] = useBusyAction();
  const ids = chatList.value.filter(({ settings }) => !settings.system).map(({ id }) => id);

  const exportTo = (dir?: string) =>
    run(async () => setDone(await exportInParts(ids, dir, (part) => rpc.call('chats.export', part))));
  async function chooseAndExport(): Promise<void> {
    const dir = await pickFolder('chats');
    if (dir) await exportTo(dir);
  }

  return (
    <SettingsRow
      label="Export chats"
      hint={done ? exportText(done) : 'Readable chat folders with messages and files; not a backup'}
    >
      <Button variant="ghost" disabled={!done} onClick={() => done && openPcPath(done.dir)}>
        Show in folder
      </Button>
      {canPickFolder && (
        <Button disabled={busy || ids.length === 0} onClick={chooseAndExport}>
          Export to…
        </Button>
      )}
      <Button busy={busy} disabled={ids.length === 0} onClick={() => exportTo()}>
        Export
      </Button>
    </SettingsRow>
  );
}

function exportText({ chats, messages, files, missing }: ChatExport): string {
  const done = `Exported ${countOf(chats, 'chat')} · ${countOf(messages, 'message')} · ${countOf(files, 'file')}`;
  return missing > 0 ? `${done} · ${missingFiles(missing)}` : done;
}

function DataFolderRows() {
  const { data: root } = useLoad(() => rpc.call('system.root'), []);
  const folder = root?.path;
  return (
    <>
      <SettingsRow label="Data folder" hint={folder ?? '–'}>
        <Button aria-label="Open the data folder" disabled={!folder} onClick={() => folder && openPcPath(folder)}>
          Open
        </Button>
      </SettingsRow>
      <SettingsRow
        label={settingsFile}
        hint="Tell your AI what to change – or edit the file yourself"
        menu={() => entryMenu(settingsFile)}
      >
        <Button aria-label="Open settings.json" onClick={() => openDataEntry(settingsFile)}>
          Open
        </Button>
      </SettingsRow>
    </>
  );
}

function VersionRow() {
  const update = updateState.value;
  const [failure, setFailure] = useState('');
  const action = isPcWindow ? updateAction(update, failure) : undefined;
  const apply = desktopApi?.updates?.apply;
  const status = updateStatusText(update, systemInfo.value?.packaged);
  const byItself = preferences.value.autoDownloadUpdates;
  const hint = [status, action?.hint, !isPcWindow && update && installHint(update, byItself)]
    .filter(Boolean)
    .join(' · ');

  function press(act: () => Promise<unknown>): void {
    setFailure('');
    act().catch((error) => setFailure(errorText(error)));
  }

  return (
    <SettingsRow label={`Version ${systemInfo.value?.version ?? update?.version ?? '–'}`} hint={hint}>
      {action && apply && (
        <Button variant={action.primary ? 'primary' : 'secondary'} onClick={() => press(apply)}>
          {action.label}
        </Button>
      )}
    </SettingsRow>
  );
}

function AutoDownloadRow() {
  const update = updateState.value;
  if (isPcWindow ? !update : !canCall('settings.update')) return null;
  const isDevelopment = isPcWindow ? update?.status === 'development' : !systemInfo.value?.packaged;
  const label = settingLabel('preferences.autoDownloadUpdates');
  return (
    <SettingsRow
      label={label}
      hint={update && !isDevelopment ? restartHint(update) : undefined}
      disabled={isDevelopment}
    >
      <Switch
        label={label}
        checked={preferences.value.autoDownloadUpdates}
        disabled={isDevelopment}
        onChange={(on) => saveSettings({ preferences: { autoDownloadUpdates: on } })}
      />
    </SettingsRow>
  );
}
