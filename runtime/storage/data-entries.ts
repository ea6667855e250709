import { pathKey } from '../../machine/files/path-keys.ts';

/** What the person may read and edit at the top of the data folder, in the order the folder's map lists it. */
export const dataEntries = {
  readme: 'README.md',
  status: 'STATUS.md',
  companyPicture: 'company-picture.md',
  settings: 'settings.json',
  agents: 'agents',
  prompts: 'prompts',
  modes: 'modes',
  secrets: 'secrets',
  security: 'security',
  connectors: 'connectors',
  theme: 'theme.css',
  pages: 'pages',
  sideTabs: 'side-tabs.json',
  browserHistory: 'browser-history.json',
  workspaceZoom: 'workspace-zoom.json',
} as const;

/**
 * What the app keeps there for itself, and watches no changes of. A backup leaves out what belongs to this PC, to the running
 * process, or to an earlier state of the company; what stands in no list here, it holds.
 */
const appEntries: Record<string, 'in backups' | 'left out' | 'left out, but watched'> = {
  'ostrel.db': 'in backups',
  'ostrel.db-wal': 'left out',
  'ostrel.db-shm': 'left out',
  'ostrel.db-journal': 'left out',
  blobs: 'in backups',
  'browser-profiles': 'in backups',
  exports: 'in backups',
  'feedback-outbox': 'in backups',
  'opened-files': 'in backups',
  backups: 'left out',
  'pre-upgrade': 'left out',
  accounts: 'left out',
  logs: 'left out',
  diagnostics: 'left out',
  tmp: 'left out',
  'engine-cwd': 'left out',
  'engine-prompts': 'left out',
  'engine-transcripts': 'left out',
  chats: 'left out',
  custom: 'left out',
  bin: 'left out',
  workspace: 'left out',
  'restore-from.json': 'left out',
  'restore-failed.json': 'left out',
  'restore-result.json': 'left out',
  'company-removed.json': 'left out',
  'damaged.json': 'left out',
  'runtime.json': 'left out',
  'runtime.key': 'left out',
  'runtime.lock': 'left out',
  'boot.json': 'left out, but watched',
  'boot-auto-retry.json': 'left out',
  'run-state.json': 'left out',
  'next-due.json': 'left out',
  'places.json': 'left out',
  'wake.json': 'left out',
  'wake.lock': 'left out',
  'work-stopped.json': 'left out',
  'window-state.json': 'left out',
  // What waits in this PC's bubble: a backup would bring back what was sent since.
  'float-bar.json': 'left out',
  'hands-used': 'left out',
  'in-call': 'left out',
  'float-held': 'left out',
  // Says that this PC's system has a task which starts the company.
  'launcher.json': 'left out',
};
const appNames = Object.keys(appEntries);

export const entriesOutsideBackups = appNames.filter((name) => appEntries[name] !== 'in backups');

export function isNeverWatched(name: string, platform = process.platform): boolean {
  return appNames.some(
    (own) => appEntries[own] !== 'left out, but watched' && pathKey(own, platform) === pathKey(name, platform),
  );
}
