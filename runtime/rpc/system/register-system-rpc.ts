import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { onboardingMethods } from '../../../common/methods/onboarding.ts';
import { settingsMethods } from '../../../common/methods/settings.ts';
import { systemMethods } from '../../../common/methods/system.ts';
import { initialsAvatar } from '../../../common/org/avatars.ts';
import type { Person } from '../../../common/records/person.ts';
import { readUpdateState, type UpdateState } from '../../../common/records/update-state.ts';
import { callingAgentId, isAgentOrScript } from '../../../common/rpc.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { readOldProfileNote } from '../../../machine/companies/old-profile-note.ts';
import { onlyColleaguesFollow, otherPcs } from '../../backup/restore/other-pcs.ts';
import { updateThisPc } from '../../devices/tools/update-this-pc.ts';
import { idMoves } from '../../numbers/restamp/id-moves.ts';
import { isOwnChat } from '../../org/external/is-own-chat.ts';
import { changeAuthor, withChangeAuthor } from '../../security/changes/change-author.ts';
import { securityChanges } from '../../security/changes/security-changes.ts';
import { mayFollow } from '../../security/others-chats.ts';
import { providerAddresses } from '../../security/settings-needs.ts';
import { isTopic, topicVisibleTo } from '../../server/rpc/events/topics.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { readTheme } from '../../storage/custom/theme.ts';
import { installBuild } from '../../storage/installs/install-build.ts';
import {
  buildDefaults,
  ownSettingsIn,
  sectionDefinition,
  settingsRegistry,
} from '../../storage/settings/registry/registry.ts';
import { pathHereOrThere } from '../../sync/far/paths/ask-pc.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
import type { ownInProfile } from '../../visibility/partners-page.ts';
import { restoreStatus } from '../backup/restore-status.ts';
import { colleagueMayHearTopic } from '../callers/colleague-events.ts';
import { colleagueCallerOf, personOfCall, requireLiveCaller } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';
import { getUiState, saveDraft } from './drafts.ts';

const maxPerConnection = 256;
const maxPerCall = { owner: 64, device: 64, person: 40, external: 8 };

/** A topic the caller may not hear is dropped without a word, so that it tells nothing of what exists. */
const subscribe: Handler<'events.subscribe'> = (params, context) => {
  const { topics, scope } = context;
  requireLiveCaller(context);
  const asked = readTopics(params, context);
  const heard = asked.filter((topic) => callerMayHearTopic(context, topic));
  // It would wait for good, and knows of its own chat alone anyway.
  if (scope.kind === 'external' && heard.length === 0 && asked.some((topic) => topic.startsWith('chat:')))
    throw new OstrelError('forbidden', 'External agents can only use their own chat.');
  const added = new Set(heard.filter((topic) => !topics.has(topic)));
  if (topics.size + added.size > maxPerConnection) {
    throw new OstrelError('conflict', 'Too many subscriptions on this connection.');
  }
  for (const topic of added) topics.add(topic);
  return { ok: true };
};

const unsubscribe: Handler<'events.unsubscribe'> = (params, context) => {
  for (const topic of readTopics(params, context)) context.topics.delete(topic);
  return { ok: true };
};

const getResources: Handler<'system.resources'> = (_, { extras }) => extras.system.resources();

/** A colleague learns nothing of the PC's folders, addresses or notices. */
const getSystemInfo: Handler<'system.info'> = (_, context) => {
  const facts = context.extras.system.info();
  return colleagueCallerOf(context) ? { version: facts.version, startedAt: facts.startedAt } : facts;
};

const getIdMoves: Handler<'system.idMoves'> = (_, { services }) => idMoves(services.db);

const getRoot: Handler<'system.root'> = (params, context) => pathHereOrThere('root', params, context);

const getSpeechLanguage: Handler<'todos.speechLanguage'> = (_, { services }) => ({
  language: languageTag(services.settings.get().profile.language),
});

const getTheme: Handler<'theme.get'> = (_, { services }) => ({
  css: readTheme(services.paths.data, services.log),
});

const resetOnboarding: Handler<'onboarding.reset'> = (_, { extras }) => {
  extras.onboarding.reset();
  return { ok: true };
};

const getMovedData: Handler<'onboarding.movedData'> = (_, { services }) => ({
  moved: readOldProfileNote(services.paths.data) ?? null,
});

const startOnboarding: Handler<'onboarding.start'> = (_, { extras }) => extras.onboarding.start();

const getRestartReadiness: Handler<'system.restartReadiness'> = (_, { extras }) => extras.system.restartReadiness();

const getRestoreStatus: Handler<'system.restoreStatus'> = async (_, { services: { paths, host, pcs } }) =>
  dropUndefined({
    ...(await restoreStatus(paths.data, host.restart !== undefined)),
    others: otherPcs(pcs),
    colleaguesFollow: onlyColleaguesFollow(pcs) || undefined,
  });

const prepareRestart: Handler<'system.prepareRestart'> = async (params, { scope, extras }) => {
  if (scope.kind !== 'owner' || !scope.main) {
    throw new OstrelError(
      'forbidden',
      "system.prepareRestart is the desktop updater's own step right before it stops the app. To install a build I call system.install: it pauses the work, installs and restarts the app the way an update does, and the next start tells me whether it landed.",
    );
  }
  await extras.system.prepareRestart(params.cancel ?? false, params.to, params.why);
  return { ok: true };
};

const restartRuntime: Handler<'system.restartRuntime'> = async (_, { services: { host, log } }) => {
  if (!host.restart)
    throw new OstrelError('unavailable', 'This runtime cannot restart itself. Restart Tamsel to finish.');
  log.info('restart requested');
  await host.restart();
  return { ok: true };
};

const getSettings: Handler<'settings.get'> = (_, context) => {
  const { services } = context;
  const colleague = colleagueCallerOf(context);
  return colleague
    ? settingsForColleague(services.settings.get(), colleague)
    : settingsOf(services, personOfCall(context));
};

const updateSettings: Handler<'settings.update'> = (params, context) => {
  const { services, scope, secure } = context;
  const person = personOfCall(context);
  if (person !== services.pcs.person()) refuseOthersOwn(services, person, params);
  const patch = person === humanId ? sentOf(params) : withoutOwnProfile(services, person, sentOf(params));
  if (!secure) guardSettingsPatch(patch);
  return withChangeAuthor(changeAuthor(services, scope), patch, () => services.settings.update(patch));
};

const getSecurityLog: Handler<'settings.securityLog'> = (_, { services }) => securityChanges(services.kv);

const install: Handler<'system.install'> = async ({ installer }, { services }) => {
  const { from, to } = await installBuild(services, installer);
  return { ok: true, from, to };
};

const update: Handler<'system.update'> = ({ device }, { services }) => {
  // Null is refused, not read as "here": a page that lost its device id must not restart this PC.
  if (device === null) rejectParam('device', 'an id');
  return device === undefined || services.pcs.isThisPc(device)
    ? updateThisPc(services)
    : updateOtherPc(services, device);
};

export const registerSystemRpc = registrar(systemMethods, {
  'system.info': { agent: 'open', script: true, colleague: 'member', run: getSystemInfo },
  'system.idMoves': { agent: 'open', colleague: 'member', run: getIdMoves },
  'system.resources': { agent: 'open', secure: true, run: getResources },
  'system.root': { agent: 'open', secure: true, run: getRoot },
  'system.restartReadiness': { agent: 'open', secure: true, run: getRestartReadiness },
  'system.prepareRestart': { agent: 'setup', secure: true, run: prepareRestart },
  'system.restoreStatus': { agent: 'open', secure: true, run: getRestoreStatus },
  'system.restartRuntime': { agent: 'setup', secure: true, run: restartRuntime },
  'system.install': { agent: 'setup', secure: true, run: install },
  'system.update': { agent: 'setup', secure: true, run: update },

  'events.subscribe': { agent: 'open', script: true, colleague: 'member', external: true, run: subscribe },
  'events.unsubscribe': { agent: 'open', script: true, colleague: 'member', external: true, run: unsubscribe },

  'todos.speechLanguage': { agent: 'open', run: getSpeechLanguage },
  'theme.get': { agent: 'open', colleague: 'member', run: getTheme },

  'ui.state': { agent: 'open', colleague: 'member', run: getUiState },
  // What stands in their input, the person sends as their own words.
  'ui.saveDraft': { agent: 'person', lasts: false, run: saveDraft },
});

export const registerSettingsRpc = registrar(settingsMethods, {
  'settings.get': { agent: 'open', colleague: 'member', run: getSettings },
  'settings.update': {
    agent: (patch) => ('security' in patch ? 'person' : 'setup'),
    lasts: (patch) =>
      ['security', 'pwa', 'devices'].some((section) => section in patch) || providerAddresses(patch).length > 0,
    run: updateSettings,
  },
  'settings.securityLog': { agent: 'open', run: getSecurityLog },
});

export const registerOnboardingRpc = registrar(onboardingMethods, {
  'onboarding.reset': { agent: 'setup', secure: true, run: resetOnboarding },
  'onboarding.movedData': { agent: 'setup', secure: true, run: getMovedData },
  'onboarding.start': { agent: 'setup', secure: true, run: startOnboarding },
});

async function updateOtherPc(services: Services, deviceId: string): Promise<UpdateState> {
  const { devices, pcs } = services;
  const pc = pcs.own().find(({ id }) => id === deviceId);
  if (!pc) throw new OstrelError('not_found', 'That PC is not one of your linked PCs.', { details: { deviceId } });
  if (!devices.isOnline(deviceId) && !devices.isOutdated(deviceId)) {
    throw new OstrelError('unavailable', `${pcs.nameOf(deviceId)} is offline right now.`, {
      details: { deviceId, reachable: false },
    });
  }
  return readUpdateState(await devices.call(deviceId, 'system.update', {}));
}

/** Here it would become that of whoever sits at this PC. */
function refuseOthersOwn({ people }: Services, id: string, patch: JsonObject): void {
  const own = settingsRegistry.flatMap((section) =>
    ownSettingsIn(section.key).flatMap((key) => (key in asObject(patch[section.key]) ? `${section.key}.${key}` : [])),
  );
  if (own.length === 0) return;
  const text = `Each who leads the company has their own ${own.join(', ')}: ${people.nameOf(id) ?? 'this person'} sets that at their own PC.`;
  throw new OstrelError('conflict', text, { details: { settings: own } });
}

/** What is a partner's own goes into their entry; in the settings it is the owner's. */
function withoutOwnProfile({ people }: Services, id: string, patch: JsonObject): JsonObject {
  if (patch.profile === undefined) return patch;
  const save: Record<keyof typeof ownInProfile, (value: unknown) => void> = {
    name: (name) => typeof name === 'string' && people.save({ id, name }, id),
    avatarFileId(file) {
      const isImage = typeof file === 'string' && file !== '';
      const avatar = isImage ? { kind: 'image', value: file } : initialsAvatar(id, people.require(id).name);
      people.save({ id, avatar }, id);
    },
  };
  const profile = { ...asObject(patch.profile) };
  for (const [field, saved] of Object.entries(save)) {
    if (profile[field] !== undefined) saved(profile[field]);
    delete profile[field];
  }
  return { ...patch, profile };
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

function languageTag(setting: string): string | null {
  const tag = setting.trim().replaceAll('_', '-');
  if (setting.length > 64 || !/^[a-z]{2,8}(-[a-z\d]{1,8})*$/i.test(tag)) return null;
  try {
    const { baseName } = new Intl.Locale(tag);
    return /^und(-|$)/.test(baseName) ? null : baseName;
  } catch {
    return null;
  }
}

function readTopics({ topics }: ParamsOf<'events.subscribe'>, { services, scope }: RpcContext): string[] {
  const max = maxPerCall[scope.kind];
  if (!Array.isArray(topics) || topics.length > max) rejectParam('topics', `a list of at most ${max} topics`);
  if (topics.every(isTopic)) {
    if (scope.kind !== 'external') return topics;
    const isOwn = (topic: string) => topic.startsWith('chat:') && isOwnChat(services, scope, topic.slice(5));
    return topics.map((topic) => (isOwn(topic) ? `chat:${scope.conversationId}` : topic));
  }
  return rejectParam(
    'topics',
    "topics like 'chats', 'tasks', 'org', 'providers', 'system', 'chat:<id>' or 'runs:<agentId>'",
  );
}

function callerMayHearTopic({ services, scope }: RpcContext, topic: string): boolean {
  if (scope.kind === 'person') return colleagueMayHearTopic(services, scope, topic);
  return topicVisibleTo(scope, topic) && (!isAgentOrScript(scope) || mayFollow(services, callingAgentId(scope), topic));
}
