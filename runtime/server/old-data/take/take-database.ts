import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { errorText } from '../../../../common/errors.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { firstChars, firstLine } from '../../../../common/text/cut-text.ts';
import { readJsonFile } from '../../../../machine/files/read-json-file.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { databaseFile } from '../../../storage/data-paths.ts';
import type { OldAgent, TakeoverRecord } from '../../../storage/takeover-record.ts';
import { OldDatabase } from './old-database.ts';
import { writeOldChats, writeOldTasks } from './readable-files.ts';
import { takeSecrets } from './take-secrets.ts';
import { subfolders, walkFiles } from './walk-files.ts';

/** Lists the old agents, writes chats and open tasks as readable files, and takes the secrets. */
export async function takeDatabase(services: Services, record: TakeoverRecord): Promise<void> {
  const { source } = record;
  record.agents = await agentFolders(join(source, dataEntries.agents));
  const old = await OldDatabase.open(source, services.paths.temp).catch((error: unknown) => {
    if (!existsSync(databaseFile({ data: source }))) return;
    record.database = 'unreadable';
    record.problem = problemText(error);
  });
  if (!old) return;

  record.database = 'read';
  // Each on its own: a damaged table of messages must not cost the secrets.
  const steps = [
    () => (record.schema ??= old.schema() || undefined),
    () => (record.agents = withFolders(old, record.agents)),
    () => writeOldChats(services.paths, old, record),
    () => writeOldTasks(services.paths, old, record),
    () => takeSecrets(services, old, record),
  ];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      record.problem ??= problemText(error);
      services.log.warn('old database only partly read', { error: errorText(error) });
    }
  }
  await old.close();
}

async function agentFolders(root: string): Promise<OldAgent[]> {
  const agents: OldAgent[] = [];
  for (const folder of await subfolders(root)) {
    const inside = (name: string) => join(root, folder, name);
    const manifest = readJsonFile(inside('agent.json'));
    const label = isPlainObject(manifest) && typeof manifest.label === 'string' ? manifest.label.trim() : '';
    const { files } = await walkFiles(inside('skills'));
    agents.push({
      name: label || folder,
      folder,
      system: existsSync(inside('SYSTEM.md')),
      human: existsSync(inside('HUMAN.md')),
      skills: files.filter((file) => basename(file) === 'SKILL.md').length,
    });
  }
  return agents;
}

function withFolders(old: OldDatabase, folders: OldAgent[]): OldAgent[] {
  const rows = old.agents();
  return [
    ...rows.map(({ id, ...agent }) => ({ ...folders.find(({ folder }) => folder === id), ...agent })),
    ...folders.filter(({ folder }) => !rows.some(({ id }) => id === folder)),
  ];
}

function problemText(error: unknown): string {
  return firstChars(firstLine(errorText(error)), 200);
}
