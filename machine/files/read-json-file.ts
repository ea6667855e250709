import { tryParseJson } from '../../common/json.ts';
import { mebibyte } from '../../common/sizes.ts';
import { readTextFile } from './read-text-file.ts';

/** One of the app's small state files; nothing when it is missing, unreadable or no JSON. */
export function readJsonFile(path: string, maxBytes = mebibyte): unknown {
  const read = readTextFile(path, { maxBytes });
  return read.kind === 'ok' ? tryParseJson(read.text) : undefined;
}
