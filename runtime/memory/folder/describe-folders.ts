import { attempt } from '../../../common/attempt.ts';
import type { Database } from '../../storage/database.ts';
import type { MemoryFolder } from './memory-folder.ts';
import { scopeFolder, scopeOfPath } from './scopes.ts';

const topTexts = {
  company: 'What the whole company knows.',
  branches: 'One folder per branch (space) of the company.',
  agents: 'One folder per agent: what that agent keeps for itself.',
  references: "People's own words, reasons and corrections, one folder per person (human = the owner).",
};

const homeText =
  'Told to agents whose model is at home: agents on models elsewhere see nothing of it. A note that is moved out of here is for all.';

export function describeTopFolders(memory: MemoryFolder): void {
  for (const [folder, text] of Object.entries(topTexts)) memory.describe(folder, text);
}

/** Ids say nothing to the person, so the folder that a note opens for a branch or an agent gets its name. */
export function describeScopeFolder(memory: MemoryFolder, db: Database, path: string): void {
  const home = /^.*?\/at-home(?=\/)/i.exec(path)?.[0];
  if (home && !memory.exists(home)) memory.describe(home, homeText);
  const { scope, scopeId = '' } = scopeOfPath(path);
  const folder = scopeFolder(scope, scopeId);
  if ((scope !== 'space' && scope !== 'agent') || memory.exists(folder)) return;
  const name = attempt(
    () => db.get(`SELECT name FROM ${scope === 'space' ? 'spaces' : 'agents'} WHERE id = ?`, [scopeId])?.name,
  );
  if (name)
    memory.describe(folder, scope === 'space' ? `What the branch ${name} knows.` : `What ${name} keeps for itself.`);
}
