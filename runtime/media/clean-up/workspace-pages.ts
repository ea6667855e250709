import { mebibyte } from '../../../common/sizes.ts';
import type { Database } from '../../storage/database.ts';
import { scanNamedFiles } from './scan-named-files.ts';

/** The rows that say which stored files each page names that an agent has made in the workspace. */
export const workspacePages = 'workspace.blobs';

const page = /\.(?:x?html?|md|markdown|mdx|css|svg)$/i;
/** What tools put there by the thousand names no file of ours. */
const tools = new Set(['node_modules', 'bower_components', 'vendor', 'venv', '__pycache__', 'site-packages', 'target']);

export function scanWorkspacePages(db: Database, workspace: string, now: number): Promise<void> {
  const texts = { ns: workspacePages, folder: workspace, maxBytes: 8 * mebibyte };
  return scanNamedFiles(
    db,
    { ...texts, isText: (path) => page.test(path), skips: (name) => tools.has(name.toLowerCase()) },
    now,
  );
}
