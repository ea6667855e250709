// An entry of `providers` sends its key to its address. Whoever changes one decides where a secret goes, and so needs
// "accounts" besides "setup".

import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { asObject, type JsonObject, tryParseJson } from '../../common/json.ts';
import { stripJsonComments } from '../../common/settings/parse-settings-text.ts';
import { realPathWithin, resolveRealPath } from '../../machine/files/real-path.ts';
import type { Services } from '../services.ts';
import { dataEntries } from '../storage/data-entries.ts';

/** The addresses that a change of the settings names for model accounts. */
export function providerAddresses(patch: JsonObject): string[] {
  const addresses = Object.values(asObject(patch.providers)).map((entry) => asObject(entry).url);
  return addresses.filter((url) => typeof url === 'string');
}

/** Whether a write of the file may change `providers`. Without `text`, what the file will hold is not known. */
export function rewritesProviders(
  { paths, settings }: Pick<Services, 'paths' | 'settings'>,
  path: string,
  text?: string,
): boolean {
  const file = resolveRealPath(join(paths.data, dataEntries.settings));
  if (!realPathWithin(file, resolveRealPath(path, paths.workspace))) return false;
  const written = text === undefined ? undefined : tryParseJson(stripJsonComments(text));
  return !written || !isDeepStrictEqual(asObject(asObject(written).providers), settings.get().providers ?? {});
}
