import { type Dirent, readdirSync, readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';
import { agentFiles } from '../../storage/agent-folder.ts';

/** The app writes these anew at each turn: they repeat what the agent was told, and use nothing. */
const records: readonly string[] = [agentFiles.lastPrompt, agentFiles.lastRun];

/** Whether a text in one of these entries of the data folder, or below it, holds the id. */
export function namedInTexts(data: string, entries: readonly string[], id: string): boolean {
  return entries.some((name) => {
    const path = join(data, name);
    return extname(name) ? isIn(path, id) : isBelow(path, id);
  });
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
