import { OstrelError } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { changeAuthor, withChangeAuthor } from '../../security/changes/change-author.ts';
import { securityChanges } from '../../security/changes/security-changes.ts';
import { buildDefaults, sectionDefinition } from '../../storage/settings/registry/registry.ts';
import { colleagueCallerOf } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';

export const getSettings: Handler<'settings.get'> = (_, context) => {
  const settings = context.services.settings.get();
  const colleague = colleagueCallerOf(context);
  return colleague ? settingsForColleague(settings, colleague) : settings;
};

export const updateSettings: Handler<'settings.update'> = (params, { services, scope, secure }) => {
  const patch = sentOf(params);
  if (!secure) guardSettingsPatch(patch);
  return withChangeAuthor(changeAuthor(services, scope), patch, () => services.settings.update(patch));
};

export const getSecurityLog: Handler<'settings.securityLog'> = (_, { services }) => securityChanges(services.kv);

/** The whole record, so that the pages work unchanged, but of the owner's choices only company, language and zone. */
function settingsForColleague({ profile: { company, language, timezone } }: Settings, { name }: Person): Settings {
  return {
    ...buildDefaults(timezone),
    profile: { name, company, language, timezone },
    onboarding: { completed: true, step: 'done' },
  };
}

/** Over plain http anybody on the network may be listening in, or speaking. */
function guardSettingsPatch(patch: JsonObject): void {
  const section = Object.keys(patch).find((name) => !sectionDefinition(name)?.keys.some(({ overHttp }) => overHttp));
  if (section !== undefined) {
    throw new OstrelError(
      'forbidden',
      'Open the HTTPS address to change this; over plain LAN http only the look and notifications change.',
      { details: { section, needsSecure: true } },
    );
  }
  for (const [name, changes] of Object.entries(patch)) {
    const closed = sectionDefinition(name)?.keys.find(
      ({ key, overHttp }) => !overHttp && isPlainObject(changes) && key in changes,
    );
    if (!closed) continue;
    throw new OstrelError(
      'forbidden',
      'This setting changes the PC; open the HTTPS address or use the paired phone app to change it.',
      { details: { section: name, key: closed.key, needsSecure: true } },
    );
  }
}
