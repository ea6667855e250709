import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { asObject, type JsonObject } from '../../common/json.ts';
import { parseSettingsText } from '../../common/settings/parse-settings-text.ts';
import { normalizeText } from '../../common/text/normalize-text.ts';
import { realPathWithin, resolveRealPath } from '../../machine/files/real-path.ts';
import type { Services } from '../services.ts';
import { dataEntries } from '../storage/data-entries.ts';
import { mergeSettings } from '../storage/settings/merge-settings.ts';
import { type Brake, loosenedBrake } from '../storage/settings/registry/definitions.ts';
import { settingsRegistry } from '../storage/settings/registry/registry.ts';
import type { Need } from '../tools/tool-definition.ts';

const brakeNeeds: Record<Brake['on'], Need> = {
  // Nothing is paid yet, so the person may allow it in Secure mode, too.
  money: { capability: 'money', unsure: true },
  // The person has closed a way out that "Publishing" may leave open.
  words: { capability: 'publish', eachTime: true },
};

/** What an agent needs, besides "setup", for a change of the settings. */
export function settingsNeeds({ settings }: Pick<Services, 'settings'>, patch: JsonObject): Need[] {
  const now = settings.get();
  const addresses = providerAddresses(patch).join(', ');
  const about = `Change model accounts${addresses && ` and send their keys to ${addresses}`}`;
  return [
    ...('providers' in patch ? [{ capability: 'accounts', about } as const] : []),
    ...loosening(now, mergeSettings(now, patch, undefined)),
  ];
}

/** The addresses that a change of the settings names for model accounts: an entry of `providers` sends its key there. */
export function providerAddresses(patch: JsonObject): string[] {
  const addresses = Object.values(asObject(patch.providers)).map((entry) => asObject(entry).url);
  return addresses.filter((url) => typeof url === 'string');
}

/** The same for a text that is written into a file, which may be settings.json. */
export function writtenSettingsNeeds(
  { paths, settings }: Pick<Services, 'paths' | 'settings'>,
  path: string,
  text: string,
): Need[] {
  const file = resolveRealPath(join(paths.data, dataEntries.settings));
  if (!realPathWithin(file, resolveRealPath(path, paths.workspace))) return [];
  const written = parseSettingsText(normalizeText(text));
  if ('whole' in written) return [{ capability: 'accounts' }];
  const now = settings.get();
  const movesKeys = !isDeepStrictEqual(asObject(written.data.providers), now.providers ?? {});
  return [...(movesKeys ? [{ capability: 'accounts' } as const] : []), ...loosening(now, written.data)];
}

function loosening(now: unknown, next: unknown): Need[] {
  return settingsRegistry.flatMap(({ key: section, keys }) =>
    keys.flatMap((setting): Need[] => {
      const [here, value] = [now, next].map((all) => asObject(asObject(all)[section])[setting.key]);
      const brake = loosenedBrake(setting, value, here);
      return brake ? [{ ...brakeNeeds[brake.on], about: setting.about }] : [];
    }),
  );
}
