import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { agentFiles, agentsDir } from '../../storage/agent-folder.ts';

const maxFolders = 50;
const maxPathLength = 1024;
const pathStart = /(?<![a-z0-9])[a-z]:[\\/]|(?<=^|[\s"'`(,;])(?:\\\\|\/)/gi;
const endMarks = ` \t,;:"'\`()`;

/** The folders that older versions listed behind "Released folders:" in the agents' own instructions. */
export function releasedFolders(dataDir: string, platform = process.platform): string[] {
  const agents = attempt(() => readdirSync(agentsDir(dataDir))) ?? [];
  const folders = new Map<string, string>();
  for (const agent of agents.sort()) {
    const read = readTextFile(join(agentsDir(dataDir), agent, agentFiles.system), { maxBytes: mebibyte });
    const lists = read.kind === 'ok' ? read.text.match(/(?<=Released folders:).*/g) : undefined;
    for (const folder of lists?.flatMap(pathsIn) ?? []) {
      const key = platform === 'win32' ? folder.toLowerCase() : folder;
      if (!folders.has(key)) folders.set(key, folder);
    }
  }
  return [...folders.values()].slice(0, maxFolders);
}

/** A path may hold blanks, so it runs up to the start of the next one. */
export function pathsIn(list: string): string[] {
  const starts = [...list.matchAll(pathStart)].map(({ index }) => index);
  return starts
    .map((start, place) => withoutTail(list.slice(start, starts[place + 1])))
    .filter((path) => path.length >= 2 && path.length <= maxPathLength && !/\p{Cc}/u.test(path));
}

function withoutTail(piece: string): string {
  const path = trimMarks(trimMarks(trimMarks(piece).replace(/ (and|und|or|oder|&)$/, '')).replace(/\.$/, ''));
  return /^([a-z]:)?[\\/]$/i.test(path) ? path : path.replace(/[\\/]$/, '');
}

function trimMarks(text: string): string {
  let end = text.length;
  while (end > 0 && endMarks.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}
