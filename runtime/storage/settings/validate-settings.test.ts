import { describe, expect, it } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { cliProviders } from '../../../common/models/coding-agents.ts';
import { isChosen, noticeKinds, optionalKinds } from '../../../common/notice-kinds.ts';
import { defaultSecurity, permissionCategories } from '../../../common/security/security-settings.ts';
import { trustSwitches } from '../../../common/security/security-topics.ts';
import { aiSettings, securitySettings } from '../../../common/settings/section-readers.ts';
import { defaultAi, defaultDay, defaultPreferences } from '../../../common/settings/settings.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { EventBus } from '../event-bus.ts';
import { unknownSettingKeys } from './registry/registry.ts';
import { SettingsStore } from './settings-store.ts';

const inMemory = () => new SettingsStore({ bus: new EventBus(), clock: new ManualClock(), timezone: 'Europe/Berlin' });

/** The change that sets one dotted path. */
function setting(path: string, value: unknown): JsonObject {
  return path.split('.').reduceRight((inner, key) => ({ [key]: inner }), value) as JsonObject;
}

describe('a refused change names the setting and what is expected', () => {
  it.each<[path: string, value: unknown, expected: string, refusedPath?: string]>([
    ['colour', {}, 'a known settings section'],
    ['profile', null, 'an object'],
    ['profile.nick', 'x', 'a known key'],
    ['profile.name', 'a\nb', 'text up to 120 characters'],
    ['profile.language', 'English', 'a language code like "en" or "de"'],
    ['profile.timezone', 'Mars/Olympus', 'an IANA time zone'],
    ['preferences.sidebarWidth', 250.5, 'an integer 200..420'],
    ['preferences.enterSends', 'yes', 'true or false'],
    ['notifications.pushFor', ['done', 'done'], 'a list of todo, blocker, important, reply, done'],
    ['notifications.quietHours', { from: '22:00', to: '07:00', on: true }, '{ from: "HH:MM", to: "HH:MM" }'],
    ['voice.localTts', 'canary-180m-flash-int8', "'' or one of supertonic-3-int8"],
    ['voice.vocabulary', [' '], 'text up to 120 characters'],
    ['routing.work', 'off', '"auto" or a model "<connection>:<model>"'],
    ['routing.stt', 'a b', '"auto", "off" or a model "<connection>:<model>"'],
    ['providers.mine', {}, 'mine needs a url'],
    ['providers.openai', { token: 'x' }, 'openai.token: name, protocol, url, key or models'],
    [
      'providers.openai',
      { key: 'sk-12345' },
      'openai.key: a handle secret://<id> of the secrets catalog (the value itself stays out of this file)',
    ],
    ['providers.openai', { models: [{ id: 'a b' }] }, 'openai.models: a model name without spaces, or { "id": … }'],
    [
      'providers.codex',
      { url: 'https://a.example' },
      `codex: an id of lower case letters, digits and dashes, none of auto, off, local, ${cliProviders.join(', ')}`,
    ],
    [
      'providers.mine.url',
      'http://models.example/v1',
      'Use an HTTPS server URL without credentials, query parameters or fragments.',
    ],
    [
      'providers.ollama-2.url',
      'https://a.example',
      'Local connections must use an address of this PC or its own network, without credentials in the URL.',
    ],
    ['security.web', 'no', 'yes | chosen | ask'],
    ['security.readFolders', ['work'], 'a list of up to 50 absolute folder paths'],
    ['security.webDomains', ['*.example.org'], 'a list of up to 50 host names'],
    ['devices.relay', 'ws://relay.example.org', 'a relay address (wss://…) or empty'],
    ['devices.relay', 'ws://10.0.0.1.example.org', 'a relay address (wss://…) or empty'],
    ['devices.relay', 'wss://relay.example.org:443/', 'a relay address (wss://…) or empty'],
    ['pointer.pace', 0.2, 'a number 0.25..4'],
    ['calls.floor', { mode: 'on', more: 1 }, 'an object with mode'],
    ['calls.floor.mode', 'maybe', 'off | on'],
    ['calls.devices', { a: 'loud' }, '{ "<device id>": "sound" | "display" | "never" } for up to 50 devices'],
    ['lifecycle.retention.traceDays', 3651, 'whole days 0..3650'],
    ['lifecycle.retention.keep', 1, 'traceDays or historyDays'],
    ['day.workStart', '20:00', 'a time after day.workStart', 'day.workEnd'],
  ])('%s = %j', (path, value, expected, refusedPath = path) => {
    const store = inMemory();
    const before = store.get();
    expect(() => store.update(setting(path, value))).toThrow(
      expect.objectContaining({
        code: 'bad_request',
        message: `Invalid setting ${refusedPath}: expected ${expected}.`,
        details: { path: refusedPath },
      }),
    );
    expect(store.get()).toEqual(before);
  });
});

describe('an accepted change is stored in its one form', () => {
  it.each<[path: string, value: unknown, stored?: unknown]>([
    ['routing.stt', 'off'],
    ['profile.notes', 'short\n\tand plain'],
    ['devices.relay', 'ws://192.168.1.5:8787/meet'],
    ['providers.mine', { url: 'http://localhost:9000/v1/', models: ['a', { id: 'b', uses: ['work'] }] }],
    ['voice.vocabulary', [{ term: 'Tamsel' }, 'Ada'], ['Tamsel', 'Ada']],
    ['onboarding.step', 'team', 'about'],
    ['security.webDomains', [' WWW.Example.org. ', 'example.org', '[::1]'], ['example.org', '::1']],
    ['security.writeFolders', ['C:\\', ' /srv/work// ', '/', '\\\\nas\\a\\'], ['C:\\', '/srv/work', '/', '\\\\nas\\a']],
    ['security.computerApps', ['Notepad.EXE', 'notepad'], ['notepad']],
  ])('%s = %j', (path, value, stored = value) => {
    expect(inMemory().update(setting(path, value))).toHaveProperty(path, stored);
  });
});

it('takes null back to the default, and keeps of optional sections only what differs', () => {
  const store = inMemory();
  const defaults = store.get();
  const changed = store.update({
    profile: { language: 'de', notes: 'x' },
    calls: { ringNight: 'phone-sound', audioPort: false, floor: { mode: 'off' }, stopWords: null },
    library: { publish: false },
    providers: { ollama: { name: null } },
  });
  expect([changed.calls, changed.providers]).toEqual([{ ringNight: 'phone-sound' }, { ollama: {} }]);
  const reset = store.update({
    profile: { language: null, notes: null },
    calls: { ringNight: null },
    library: { publish: null },
    providers: { ollama: null },
    usage: { count: null },
  });
  expect(reset).toStrictEqual(defaults);
});

it.each(Object.entries({ preferences: defaultPreferences, day: defaultDay, ai: defaultAi }))(
  'knows every key of %s that has a default',
  (section, defaults) => expect(unknownSettingKeys(section, { ...defaults })).toEqual([]),
);

it('begins a kind of notice that came later as its row has it, also where the list is older', () => {
  const list = ['todo', 'blocker', 'important', 'reply'];
  const { notifications } = inMemory().update({ notifications: { pushFor: list } });
  const begun = optionalKinds.filter((kind) => isChosen(notifications, kind));
  expect(begun).toEqual(optionalKinds.filter((kind) => noticeKinds[kind].push === 'on'));
});

it('reads the sections that may be missing with their defaults', () => {
  expect(aiSettings(undefined)).toEqual({ language: 'same', partsAtOnce: 8 });
  expect([0, 2.5, 100, 101].map((partsAtOnce) => aiSettings({ ai: { partsAtOnce } }).partsAtOnce)).toEqual([
    8, 8, 100, 8,
  ]);
  const trust = defaultSecurity('trust');
  expect(securitySettings({})).toEqual(trust);
  // What asks there by itself needs a switch there that turns it off.
  const asking = permissionCategories.filter(
    (one) => trust[one] === 'ask' && !trustSwitches.some((key) => key === one),
  );
  expect(asking).toEqual([]);
  const secure = securitySettings(inMemory().update({ security: { mode: 'secure', phone: 'yes' } }));
  expect(secure).toMatchObject({ phone: 'yes', commands: 'ask', write: 'chosen', writeFolders: [] });
});
