import { readdir, stat } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import type { HomeFolder } from '../../../common/desktop/desktop-api.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Dialogs } from '../../platform/services.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';

const uploadMs = 10 * minuteMs;
const kinds = ['files', 'images', 'folder'] as const;
const folderTitles: Record<string, string> = {
  'agent-home': 'Choose the home folder',
  backup: 'Choose a folder for the backup',
  restore: 'Choose the backup to restore',
  import: 'Choose the company to import',
  chats: 'Choose a folder for the chats',
  security: 'Choose a folder',
  workspace: 'Choose the agents’ folder',
};

const maxDepth = 20;
const maxPicked = 200;

/** Files of this PC for the page, which cannot see where they lie. */
export class FilePicker {
  constructor(
    private readonly dialogs: Pick<Dialogs, 'choose'>,
    private readonly rpc: Pick<RuntimeClient, 'call'>,
  ) {}

  /** Stores what the person chooses. */
  async pick(wanted: unknown): Promise<StoredFile[]> {
    const kind = kinds.find((known) => known === wanted) ?? throwBadRequest('Choose files, images or a folder.');
    const chosen = await this.dialogs.choose({ kind, many: kind !== 'folder' });
    const [first] = chosen;
    if (!first) return [];
    const paths = kind === 'folder' ? await listFolder(first) : chosen;
    if (paths.length > maxPicked) tooMany();
    const stored: StoredFile[] = [];
    for (const path of paths) {
      const facts = await stat(path).catch(() => undefined);
      // Of a file that cannot be looked at, the runtime says what is wrong.
      if (facts && !(facts.isFile() && facts.size > 0)) continue;
      stored.push(await this.rpc.call('files.uploadPath', { path }, uploadMs));
    }
    return stored;
  }

  async pickFolder(purpose: unknown): Promise<string | HomeFolder | undefined> {
    const title = typeof purpose === 'string' && Object.hasOwn(folderTitles, purpose) && folderTitles[purpose];
    if (!title) return throwBadRequest('What the folder is for is not known.');
    const [path] = await this.dialogs.choose({ kind: 'folder', title });
    if (path === undefined) return undefined;
    if (!isAbsolute(path) || path.includes('\0')) throwBadRequest('Choose a folder on this PC.');
    return purpose === 'agent-home' ? homeFolder(path) : path;
  }

  async open(id: unknown, reveal: boolean): Promise<void> {
    if (typeof id !== 'string' || id.length > 200) throwBadRequest('This file is not known.');
    await this.rpc.call('files.open', { id, reveal });
  }
}

/** What an agent that lives in this folder might be called. */
function homeFolder(path: string): HomeFolder {
  const isFit = path.length <= 1024 && !/^[\\/]{2}/.test(path) && !/[\0-\x1f\x7f]/.test(path);
  if (!isFit) throwBadRequest('Choose a local folder with a path on one line (up to 1024 characters).');
  const words = basename(path)
    .split(/[-_.\s]+/)
    .filter(Boolean);
  const name = words.map((word) => `${word.charAt(0).toUpperCase()}${word.slice(1)}`).join(' ');
  return { home: path, name: name || 'Project', role: `Works in ${basename(path) || path}` };
}

const tooMany = () => throwBadRequest(`Choose at most ${maxPicked} files at a time.`);

/** Every plain file in a folder and below it, by name. Links lead nowhere. */
async function listFolder(folder: string): Promise<string[]> {
  const found: string[] = [];
  await walk(folder, 0, found);
  return found.length > 0 ? found : throwBadRequest('This folder has no files to attach.');
}

async function walk(folder: string, depth: number, found: string[]): Promise<void> {
  if (depth > maxDepth) throwBadRequest('Choose a folder that is less deeply nested.');
  const entries = await readdir(folder, { withFileTypes: true });
  for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await walk(path, depth + 1, found);
    else if (entry.isFile()) found.push(path);
    if (found.length > maxPicked) tooMany();
  }
}
