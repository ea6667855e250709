import { OstrelError } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { initialsAvatar } from '../../../common/org/avatars.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { changeAuthor, withChangeAuthor } from '../../security/changes/change-author.ts';
import { securityChanges } from '../../security/changes/security-changes.ts';
import type { Services } from '../../services.ts';
import { buildDefaults, sectionDefinition } from '../../storage/settings/registry/registry.ts';
import { colleagueCallerOf } from '../callers/colleague-caller.ts';
import { personOfCall } from '../callers/person-of-call.ts';
import type { Handler } from '../registrar.ts';

export const getSettings: Handler<'settings.get'> = (_, context) => {
  const settings = context.services.settings.get();
  const colleague = colleagueCallerOf(context);
  return colleague ? settingsForColleague(settings, colleague) : settings;
};

export const updateSettings: Handler<'settings.update'> = (params, context) => {
  const { services, scope, secure } = context;
  const person = personOfCall(context);
  const patch = person === humanId ? sentOf(params) : withoutOwnProfile(services, person, sentOf(params));
  if (!secure) guardSettingsPatch(patch);
  return withChangeAuthor(changeAuthor(services, scope), patch, () => services.settings.update(patch));
};

export const getSecurityLog: Handler<'settings.securityLog'> = (_, { services }) => securityChanges(services.kv);

/** Name and face of a partner stand in their own entry; those in the settings are the owner's. */
function withoutOwnProfile({ people }: Services, id: string, patch: JsonObject): JsonObject {
  const { name, avatarFileId, ...profile } = asObject(patch.profile);
  const avatar = typeof avatarFileId === 'string' && avatarFileId ? { kind: 'image', value: avatarFileId } : undefined;
  if (typeof name === 'string') people.save({ id, name }, id);
  if (avatar) people.save({ id, avatar }, id);
  else if (avatarFileId !== undefined) people.save({ id, avatar: initialsAvatar(id, people.require(id).name) }, id);
  return patch.profile === undefined ? patch : { ...patch, profile };
}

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
