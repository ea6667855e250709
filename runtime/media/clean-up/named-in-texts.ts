import { type Dirent, existsSync, readdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import { systemErrorCode, throwUnavailable } from '../../../common/errors.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { agentFiles } from '../../storage/agent-folder.ts';

/** The app writes these anew at each turn: they repeat what the agent was told, and use nothing. */
const records: readonly string[] = [agentFiles.lastPrompt, agentFiles.lastRun];

/** Whether one of these texts, or one below these folders, holds the id. */
export function namedInTexts(paths: readonly string[], id: string): boolean {
  return paths.some((path) => (extname(path) ? isIn(path, id) : isBelow(path, id)));
}

/** The folders of skills in the workspace: the company's, and those of its agents. */
export function workspaceSkills(workspace: string): string[] {
  // On a disk that is away now, they may name anything.
  if (!existsSync(workspace))
    throwUnavailable(`${workspace} is not there, and its skills may use the file. Connect its disk, then try again.`);
  const agents = join(workspace, 'agents');
  const ids = ifThere(() => readdirSync(agents)) ?? [];
  return [join(workspace, 'skills'), ...ids.map((id) => join(agents, id, 'skills'))];
}

function isBelow(folder: string, id: string): boolean {
  const entries = ifThere(() => readdirSync(folder, { withFileTypes: true })) ?? [];
  return entries.some((entry: Dirent) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return isBelow(path, id);
    return entry.isFile() && !records.includes(entry.name) && isIn(path, id);
  });
}

function isIn(path: string, id: string): boolean {
  return ifThere(() => readFileSync(path))?.includes(id) ?? false;
}

/** Only what is missing names nothing. After any other failure nobody knows, and the file must stay. */
function ifThere<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch (error) {
    if (systemErrorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
