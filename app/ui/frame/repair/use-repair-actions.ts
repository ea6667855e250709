import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { CompanyBackup } from '../../../../common/records/company-backup.ts';
import type { DataCopy, ReleaseList, RepairState } from '../../../../common/records/repair-state.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { lostText } from '../../foundation/link/rpc-error.ts';
import { pickFolder } from '../../settings/about/folder-choice.ts';
import { stillShutText } from './repair-texts.ts';

export type RepairActions = ReturnType<typeof useRepairActions>;

interface VersionsPage extends ReleaseList {
  page: number;
}

export function copyLabel({ appVersion, createdAt, partial }: DataCopy): string {
  return `Before the update to ${appVersion} · ${fullTime(createdAt)}${partial ? ' · after an incomplete update' : ''}`;
}

/** The ways out of the repair screen. One runs at a time. */
export function useRepairActions(state: RepairState) {
  const [action, setAction] = useState<RepairAction>();
  const [versions, setVersions] = useState<VersionsPage>();
  const { busy, note } = repairProgress(action, state);

  async function run(kind: string, work: () => Promise<string | undefined>): Promise<void> {
    const begun = { kind, state };
    setAction({ ...begun, done: false });
    try {
      const text = await work();
      setAction({ ...begun, done: !endsRuntime(kind), note: text ? { text, error: false } : undefined });
    } catch (error) {
      const text = errorText(error);
      // The runtime may end before its answer is through.
      if (endsRuntime(kind) && text === lostText) return;
      setAction({ ...begun, done: true, note: { text, error: true } });
    }
  }

  return {
    busy,
    note,
    versions,
    retry: () =>
      run('retry', async () => {
        await rpc.call('repair.retry');
        return 'Starting again…';
      }),
    async chooseWorkspace() {
      const folder = await pickFolder('workspace');
      if (!folder) return;
      await run('workspace', async () => {
        await rpc.call('repair.chooseWorkspace', { folder });
        return 'Starting again…';
      });
    },
    remakeWorkspace: () =>
      run('emptyWorkspace', async () => {
        await rpc.call('repair.chooseWorkspace', { folder: null });
        return 'Starting again…';
      }),
    saveDiagnostics: () => run('diagnostics', async () => `Saved to ${(await rpc.call('repair.diagnostics')).path}`),
    exportData: () =>
      run('export', async () => {
        const { path, unread } = await rpc.call('repair.exportData');
        return `Saved to ${path}${unread > 0 ? ` · ${countOf(unread, 'file')} could not be read whole` : ''}`;
      }),
    async restore(copy: DataCopy) {
      const agreed = await confirmDialog({
        title: 'Restore this copy?',
        body: `${copyLabel(copy)}. Your current data is moved to a separate folder in the data folder and kept. Changes made after this copy are not in it.`,
        confirmLabel: 'Restore',
      });
      if (!agreed) return;
      await run(`restore:${copy.id}`, async () => {
        await rpc.call('repair.restore', { id: copy.id });
        return 'Restored. Starting again…';
      });
    },
    async restoreBackup({ path, createdAt }: CompanyBackup) {
      const agreed = await confirmDialog({
        title: 'Restore this backup?',
        body: `From ${fullTime(createdAt)}. What came later is not in it. Your current data is moved to a separate folder in the data folder and kept.`,
        confirmLabel: 'Restore',
      });
      if (!agreed) return;
      await run(`restore:${path}`, async () => {
        await rpc.call('repair.restoreBackup', { path });
        return 'Restoring…';
      });
    },
    async openWithNewKey() {
      const agreed = await confirmDialog({
        title: 'Open with a new key?',
        body: 'Your agents, chats and files stay. Passwords and sign-ins that were saved with the old key cannot be read any more, and your other devices are no longer linked. A to-do will say how to link them again, and which passwords to enter.',
        confirmLabel: 'Open with a new key',
      });
      if (!agreed) return;
      await run('newKey', async () => {
        await rpc.call('repair.openWithNewKey');
        return 'Starting again…';
      });
    },
    async startFresh() {
      const { dataFolder: folder, legacyDataFolder } = state;
      if (!folder) return;
      const older = legacyDataFolder ? ` Your older data stays in ${legacyDataFolder}.` : '';
      const agreed = await confirmDialog({
        title: 'Start fresh?',
        body: `Tamsel will rename this company’s folder: ${folder}. Nothing will be deleted.${older} Tamsel will restart with an empty company.`,
        confirmLabel: 'Start fresh',
      });
      if (!agreed) return;
      await run('fresh', async () => {
        await rpc.call('repair.startFresh', { folder });
        return 'Restarting Tamsel…';
      });
    },
    download: (version: string | null, asset: boolean) =>
      run('download', async () => {
        const { direct } = await rpc.call('repair.download', { version, asset });
        return direct
          ? 'Check your browser for the download. Quit Tamsel completely before installing it.'
          : 'Opened GitHub in your browser.';
      }),
    loadVersions: (page: number) =>
      run('versions', async () => {
        setVersions({ page, ...(await rpc.call('repair.releases', { page })) });
        return undefined;
      }),
  };
}

interface Note {
  text: string;
  error: boolean;
}

/** The last thing that the person did on the repair screen. */
interface RepairAction {
  /** "retry", "workspace", "restore:<id of a copy, or path of a backup>", "newKey", "fresh", "export", "diagnostics", "download" or "versions". */
  kind: string;
  /** What the runtime said when it began. */
  state: RepairState;
  done: boolean;
  note?: Note;
}

/** These end the runtime. Until the next one tells its state, nothing else can be done. */
function endsRuntime(kind: string): boolean {
  return ['retry', 'workspace', 'emptyWorkspace', 'newKey', 'fresh'].includes(kind) || kind.startsWith('restore:');
}

function repairProgress(action: RepairAction | undefined, state: RepairState): { busy?: string; note?: Note } {
  if (!action) return {};
  if (action.state === state) return { busy: action.done ? undefined : action.kind, note: action.note };
  const { problem, failedRestore } = state;
  if (!problem || !endsRuntime(action.kind)) return {};
  if (failedRestore && failedRestore.at !== action.state.failedRestore?.at)
    return { note: { text: `Not restored: ${failedRestore.error}`, error: true } };
  return problem.code === action.state.problem?.code ? { note: { text: stillShutText(problem), error: true } } : {};
}
