import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { JsonObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { createReadStream, writeFile } from '../../../../machine/files/open-file.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import { jsonLines } from '../input-lines.ts';
import type { Tier } from './session-ref.ts';
import { isSessionId, projectFolder, projectPrefix, sessionIdOf, tierOf } from './session-ref.ts';

export interface TranscriptPlaces {
  transcriptsDir: string;
  /** Claude Code's configuration folder. */
  home?: string;
}

export async function sizeOf(path: string): Promise<number | undefined> {
  return (await stat(path).catch(() => undefined))?.size;
}

/** Gives the transcript's ref. */
export async function writeTranscript(tier: Tier, places: TranscriptPlaces, id: string, lines: JsonObject[]) {
  const folder = tier === 'path' ? places.transcriptsDir : places.home && join(places.home, 'projects', projectFolder);
  if (!folder) throw new Error('no app-owned Claude home for the project tier');
  const path = join(folder, `${id}.jsonl`);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(path, jsonLines(lines), { mode: 0o600 });
  return tier === 'path' ? path : projectPrefix + id;
}

/** The files under the ref's session id in the home's project folders. */
export async function transcriptsInHome(home: string | undefined, ref: string): Promise<string[]> {
  const id = sessionIdOf(ref);
  if (!home || !isSessionId(id)) return [];
  const projects = join(home, 'projects');
  const folders = tierOf(ref) === 'project' ? [projectFolder] : await readdir(projects).catch(() => []);
  const paths = folders.map((folder) => join(projects, folder, `${id}.jsonl`));
  const sizes = await Promise.all(paths.map(sizeOf));
  return paths.filter((_, index) => sizes[index] !== undefined);
}

export async function readTail(path: string, tailBytes = 4 * mebibyte): Promise<string> {
  return text(createReadStream(path, { start: Math.max(0, ((await sizeOf(path)) ?? 0) - tailBytes) }));
}

/** With `cliCopies`, also what Claude Code has kept in the home of a transcript that it resumed by its path. */
export async function deleteTranscript(ref: string, places: TranscriptPlaces, { cliCopies = false } = {}) {
  const isPath = tierOf(ref) === 'path';
  if (!isSessionId(sessionIdOf(ref)) || (isPath && !pathWithin(places.transcriptsDir, ref))) return 'missing';
  const own = isPath && (await sizeOf(ref)) !== undefined ? [ref] : [];
  const paths = [...own, ...(isPath && !cliCopies ? [] : await transcriptsInHome(places.home, ref))];
  for (const path of paths) {
    await rm(path, { force: true });
    await rm(path.replace(/\.jsonl$/, ''), { recursive: true, force: true }).catch(() => {});
  }
  return paths.length > 0 ? 'deleted' : 'missing';
}
