import { existsSync } from 'node:fs';
import { copyFile, mkdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { dataEntries } from '../../../storage/data-entries.ts';
import type { DataPaths } from '../../../storage/data-paths.ts';
import type { CopyCounts, TakeoverRecord } from '../../../storage/takeover-record.ts';
import { subfolders, walkFiles } from './walk-files.ts';

/** Their notes are filed under ids of the old company, which mean nothing here. */
const keyedAreas = ['agents', 'branches', 'chats'];

/** Memory notes, shared skills and the look. What is here already stays as it is. */
export async function takeFiles(paths: DataPaths, record: TakeoverRecord): Promise<void> {
  const { source } = record;
  await takeMemory(join(source, 'memory'), join(paths.data, 'memory'), record.memory);

  record.workspaceInside = existsSync(join(source, 'workspace'));
  await takeSkills(join(source, 'workspace', 'skills'), join(paths.workspace, 'skills'), record.skills);

  const theme = join(source, dataEntries.theme);
  const copied = existsSync(theme) && (await place(join(paths.data, dataEntries.theme), (at) => copyFile(theme, at)));
  record.theme = copied === 'copied';
}

async function takeMemory(from: string, to: string, memory: TakeoverRecord['memory']): Promise<void> {
  for (const area of keyedAreas) {
    const { files } = await walkFiles(join(from, area));
    if (files.length > 0) memory.keyed[area] = files.length;
  }
  const { files, whole } = await walkFiles(from, keyedAreas);
  for (const file of files) memory[await place(join(to, file), (at) => copyFile(join(from, file), at))]++;
  if (!whole) memory.failed++;
}

async function takeSkills(from: string, to: string, skills: TakeoverRecord['skills']): Promise<void> {
  for (const name of await subfolders(from)) {
    if (!existsSync(join(from, name, 'SKILL.md'))) continue;
    const outcome = await place(join(to, name), (at) => copyFolder(join(from, name), at));
    skills[outcome]++;
    if (outcome === 'copied') skills.names.push(name);
  }
}

async function copyFolder(from: string, to: string): Promise<void> {
  const { files, whole } = await walkFiles(from);
  if (!whole || !files.includes('SKILL.md')) throw new Error('The skill cannot be copied whole.');
  for (const file of files) {
    await mkdir(dirname(join(to, file)), { recursive: true, mode: 0o700 });
    await copyFile(join(from, file), join(to, file));
  }
}

/** Copies under another name first: half a copy under the real one would count as "already there" next time. */
async function place(target: string, copyTo: (path: string) => Promise<void>): Promise<keyof CopyCounts> {
  if (existsSync(target)) return 'skipped';
  const part = join(dirname(target), `.${basename(target)}.part`);
  try {
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    await copyTo(part);
    await rename(part, target);
    return 'copied';
  } catch {
    await rm(part, { recursive: true, force: true }).catch(() => {});
    return 'failed';
  }
}
