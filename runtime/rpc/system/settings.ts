import { OstrelError } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { changeAuthor, withChangeAuthor } from '../../security/changes/change-author.ts';
import { securityChanges } from '../../security/changes/security-changes.ts';
import type { RpcHandler, RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { buildDefaults, settingsRegistry } from '../../storage/settings/registry/registry.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { is, nullable, takes } from '../schema.ts';

const plainHttpSections = ['preferences', 'notifications'];
const pcPreferences = ['openAtLogin', 'autoDownloadUpdates', 'keepPcAwake', 'memoryAwareTurns'];

export function addSettingsMethods(registry: RpcRegistry): void {
  const sections = Object.fromEntries(settingsRegistry.map(({ key }) => [key, nullable(is.object())]));
  registry.add('settings.get', { agent: 'open', person: 'member', params: takes('All settings.') }, get);
  registry.add(
    'settings.update',
    {
      agent: (patch) => ('security' in patch ? 'person' : 'setup'),
      params: takes('Changes settings; null puts a key back to its default.', sections),
    },
    update,
  );
  registry.add(
    'settings.securityLog',
    { agent: 'open', params: takes('Who changed which security setting, newest first.') },
    (_, { services }) => securityChanges(services.kv),
  );
}

const get: RpcHandler = (_, context) => {
  const settings = context.services.settings.get();
  const person = personCallerOf(context);
  return person ? settingsForPerson(settings, person) : settings;
};

const update: RpcHandler = (patch, { services, scope, secure }) => {
  if (!secure) guardSettingsPatch(patch);
  return withChangeAuthor(changeAuthor(services, scope), patch, () => services.settings.update(patch));
};

/** The whole record, so that the pages work unchanged, but of the owner's choices only company, language and zone. */
function settingsForPerson({ profile: { company, language, timezone } }: Settings, { name }: Person): Settings {
  return {
    ...buildDefaults(timezone),
    profile: { name, company, language, timezone },
    onboarding: { completed: true, step: 'done' },
  };
}

/** Over plain http anybody on the network may be listening in, or speaking. */
function guardSettingsPatch(patch: JsonObject): void {
  const section = Object.keys(patch).find((name) => !plainHttpSections.includes(name));
  if (section !== undefined) {
    throw new OstrelError(
      'forbidden',
      'Open the HTTPS address to change this; over plain LAN http only the look and notifications change.',
      { details: { section, needsSecure: true } },
    );
  }
  const preferences = isPlainObject(patch.preferences) ? Object.keys(patch.preferences) : [];
  const key = preferences.find((name) => pcPreferences.includes(name));
  if (key) {
    throw new OstrelError(
      'forbidden',
      'This setting changes the PC; open the HTTPS address or use the paired phone app to change it.',
      { details: { section: 'preferences', key, needsSecure: true } },
    );
  }
}
