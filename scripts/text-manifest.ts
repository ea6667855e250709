import { readdirSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { feedTextHash, isFeedPath, readTextManifest } from '../runtime/prompts/feed/text-manifest.ts';
import { resourcesDir } from './folders.ts';

export const manifestFile = join(resourcesDir, 'texts.json');

/** `texts.json` as it should be: a text that changed gets the next version. Tasks are listed by hand. */
export function currentManifestText(): string {
  const listed = readTextManifest(JSON.parse(readFileSync(manifestFile, 'utf8')));
  const paths = readdirSync(resourcesDir, { recursive: true, encoding: 'utf8' })
    .map((path) => path.replaceAll(sep, '/'))
    .filter((path) => isFeedPath(path) && !path.startsWith('tasks/'))
    .sort();
  const texts = paths.map((path) => {
    const entry = listed.texts[path];
    const sha256 = feedTextHash(readFileSync(join(resourcesDir, path), 'utf8'));
    return [path, entry?.sha256 === sha256 ? entry : { ...entry, v: (entry?.v ?? 0) + 1, sha256 }];
  });
  return `${JSON.stringify({ format: 1, texts: Object.fromEntries(texts), tasks: listed.tasks }, null, 2)}\n`;
}
