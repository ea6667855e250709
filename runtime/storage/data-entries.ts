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

const internalEntries = new Set([
  'ostrel.db',
  'ostrel.db-wal',
  'ostrel.db-shm',
  'ostrel.db-journal',
  'blobs',
  'logs',
  'tmp',
  'accounts',
  'browser-profiles',
  'backups',
  'exports',
  'engine-cwd',
  'engine-transcripts',
  'feedback-outbox',
  'opened-files',
]);

/** Managed by the app alone: never watched, never offered as the person's files. */
export function isInternalEntry(name: string, platform = process.platform): boolean {
  return internalEntries.has(pathKey(name, platform));
}
