import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isMissingFile } from '../../machine/files/read-text-file.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { isLeftOut } from './left-out.ts';

export type CompanyPaths = Pick<DataPaths, 'data' | 'workspace'>;

/** The backup's folder for the skills that lie in the workspace, and the one for those of each agent there. */
const sharedSkills = 'workspace-skills';
export const agentSkills = 'workspace-agent-skills';

/** Where an entry of a backup belongs: links may lead anywhere in `root`. */
export function placeOfEntry({ data, workspace }: CompanyPaths, entry: string): { root: string; path: string } {
  if (entry === sharedSkills) return { root: workspace, path: join(workspace, 'skills') };
  const [folder, agentId] = entry.split('/');
  if (folder === agentSkills && agentId) {
    return { root: workspace, path: join(workspace, 'agents', agentId, 'skills') };
  }
  return { root: data, path: join(data, entry) };
}

/** Where a file that PCs share lies in a backup. */
export function placeInBackup(path: string): string {
  const [top, agentId, , ...rest] = path.split('/');
  if (top === 'skills') return [sharedSkills, ...path.split('/').slice(1)].join('/');
  return top === 'agent-skills' ? [agentSkills, agentId, ...rest].join('/') : path;
}

/** The entries that a backup of this company has now, beside its database. */
export function companyEntries({ data, workspace }: CompanyPaths): string[] {
  const own = namesIn(data).filter((name) => name !== 'ostrel.db' && belongsInBackup(name));
  const agents = namesIn(join(workspace, 'agents')).map((id) => `${agentSkills}/${id}`);
  return [...own, sharedSkills, ...agents];
}

/** The entries of a finished backup that a restore takes. */
export function backupEntries(folder: string): string[] {
  const own = namesIn(folder).filter(belongsInBackup);
  const agents = namesIn(join(folder, agentSkills)).map((id) => `${agentSkills}/${id}`);
  const shared = namesIn(folder).filter((name) => name === sharedSkills);
  return [...own, ...shared, ...agents];
}

/** An entry of the data folder, and nothing that a backup means otherwise. */
function belongsInBackup(name: string): boolean {
  const otherwise = ['manifest.json', 'contents.json', sharedSkills, agentSkills, 'skills', 'secrets.csv'];
  return !isLeftOut(name) && !otherwise.includes(name.toLowerCase());
}

/** Only of one that is not there: what cannot be read would be missing in the copy, and nobody told. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (isMissingFile(error)) return [];
    throw error;
  }
}
