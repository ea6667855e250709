import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { listChange } from '../../../common/changed-list.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { SettingsFile } from './file/settings-file.ts';
import { SettingsStore } from './settings-store.ts';

const staying = 'The last good values stay until the file is fixed.';
const badLanguage = 'profile.language: expected a language code like "en" or "de"';

/** A company after its first start. */
async function company() {
  const services = await testServices();
  const { settings: store, paths, bus, kv, clock } = services;
  const file = join(paths.data, 'settings.json');
  const events: Settings[] = [];
  store.get();
  bus.on('settings.updated', (settings) => events.push(settings));
  const text = () => readFileSync(file, 'utf8');
  return {
    ...services,
    store,
    file,
    events,
    text,
    rejected: () => readFileSync(join(paths.data, 'settings.rejected.json'), 'utf8'),
    restart: () => new SettingsStore({ kv, bus, clock, dataDir: paths.data }),
    /** Saves the file with some passages replaced, and gives its text. */
    edit(replacements: Record<string, string>) {
      const edited = Object.entries(replacements).reduce((text, [old, now]) => text.replace(old, now), text());
      expect(edited).not.toBe(text());
      writeFileSync(file, edited);
      return edited;
    },
  };
}

describe('a change from the app', () => {
  it('is saved, announced and there after a restart; callers get copies', async () => {
    const { store, events, restart, paths, log } = await company();
    const changed = store.update({ profile: { name: 'Ada' }, calls: { audioPort: true } });
    expect([events, restart().get()]).toEqual([[changed], changed]);
    changed.profile.name = events[0]!.profile.name = store.get().profile.name = 'scribbled';
    expect(store.get().profile.name).toBe('Ada');
    expect([existsSync(join(paths.data, 'settings.schema.json')), log.problems()]).toEqual([true, []]);
  });

  it('gives and takes what was changed of a list, and nothing else of it', async () => {
    const { store } = await company();
    const seen = ['/home/ada/old', '/home/ada/closed'];
    store.update({ security: { readFolders: listChange([], seen) } });
    store.update({ security: { readFolders: ['/home/ada/old'] } });
    const wanted = ['/home/ada/closed', '/home/ada/new'];
    store.update({ security: { readFolders: listChange(seen, wanted) } });
    const { security } = store.update({ security: { readFolders: { drop: [] } } });
    expect(security?.readFolders).toEqual(['/home/ada/new']);
    expect(listChange(['a', 'b'], ['b', 'a'])).toBeUndefined();
  });

  it('does not come back as an edit, while a real edit arrives through the watcher', async () => {
    const { store, rootWatcher, edit, events } = await company();
    const [fromDisk, noticed] = [vi.spyOn(store, 'fromDisk'), vi.fn()];
    rootWatcher.tap(noticed);
    store.update({ profile: { name: 'Ada' } });
    fromDisk.mockClear();
    await vi.waitFor(() => expect(noticed).toHaveBeenCalled(), 20_000);
    expect(fromDisk).not.toHaveBeenCalled();

    edit({ '"Ada"': '"Eve"' });
    await vi.waitFor(() => expect(events.map(({ profile }) => profile.name)).toEqual(['Ada', 'Eve']), 20_000);
  });

  it('first takes in an unreported edit, even of equal size and time and when it is itself refused', async () => {
    const { store, file, edit, events } = await company();
    const editUnseen = (replacements: Record<string, string>) => {
      utimesSync(file, 1000, 1000);
      store.fromDisk();
      edit(replacements);
      utimesSync(file, 1000, 1000);
    };
    editUnseen({ '"language": "en"': '"language": "de"' });
    expect(store.update({ profile: { name: 'Ada' } }).profile).toMatchObject({ name: 'Ada', language: 'de' });
    editUnseen({ '"Ada"': '"Eve"' });
    expect(() => store.update({ pointer: { pace: 9 } })).toThrow('Invalid setting');
    expect(events.at(-1)?.profile.name).toBe('Eve');
  });

  it('never writes over an edit that was saved since the file was read', async () => {
    const { paths, clock, edit, text } = await company();
    const file = new SettingsFile({ dataDir: paths.data, context: { timezone: 'UTC' }, clock });
    file.read();
    const edited = edit({ '"name": ""': '"name": "Ada"' });
    expect([String(file.write('{}')), text()]).toEqual(['Error: It was edited meanwhile.', edited]);
  });
});

describe('an edit of the file', () => {
  it('applies the good sections and holds the bad ones through every write, until they are mended', async () => {
    const { store, edit, text, events, restart } = await company();
    store.update({ profile: { language: 'de' } });
    edit({ '"language": "de"': '"language": "English"', '"work": "auto"': '"work": "codex"', '"06:00",': '"6",' });
    expect(store.held()).toEqual(['profile', 'day']);
    expect(events.at(-1)).toMatchObject({ profile: { language: 'de' }, routing: { work: 'codex' } });
    expect(store.notice()).toBe(`settings.json: profile, day were not applied (${badLanguage}). ${staying}`);

    store.update({ preferences: { theme: 'dark' }, day: { bufferMin: 5 } });
    expect([store.held(), restart().held()]).toEqual([['profile'], ['profile']]);
    expect(store.notice()).toBe(`settings.json: profile was not applied (${badLanguage}). ${staying}`);
    expect(text()).toContain(
      `  // Not applied (${badLanguage}) – the last good values are used until this is fixed.\n`,
    );

    edit({ '"English"': '"fr"' });
    expect([store.held(), store.notice(), store.get().profile.language]).toEqual([[], undefined, 'fr']);
    expect(text()).not.toContain('Not applied');
  });

  it.each([
    ['a bad section', { '"work": "codex"': '"work": "off"', '"ollama"': '"Bad Id": {}, "ollama"' }],
    ['a broken file', { '"$schema"': '' }],
    ['an emptied file', ''],
    ['a file cut off in its first comment', '// Tams'],
  ])('keeps the last good values of %s through a restart and the next change', async (_, replacements) => {
    const { store, edit, file, restart } = await company();
    const defaults = store.get();
    const good = store.update({ routing: { work: 'codex' }, providers: { ollama: { name: 'Mine' } } });
    if (typeof replacements === 'string') writeFileSync(file, replacements);
    else edit(replacements);
    expect([restart().get(), restart().notice()]).toEqual([good, expect.stringContaining(staying)]);
    restart().update({ providers: { other: { url: 'https://ai.example.com/v1' } } });
    expect(Object.keys(restart().get().providers ?? {})).toEqual(['ollama', 'other']);
    rmSync(file);
    expect(restart().get()).toEqual(defaults);
  });

  it('announces nothing for comments, and a deleted file comes back as it was', async () => {
    const { store, edit, text, file, events } = await company();
    store.update({ profile: { name: 'Ada' } });
    const written = text();
    edit({ '// Profile': '// Me' });
    store.fromDisk();
    expect(text()).toBe(written);
    rmSync(file);
    store.fromDisk();
    expect([text(), events.length]).toEqual([written, 1]);
  });

  it.each([
    ['says "{}"', '{}', true],
    ['says "{}" at a start', '{}', false],
    ['is gone at a start', undefined, false],
  ])('goes back to the defaults when it %s, and keeps what stood there', async (_, text, runs) => {
    const { store, file, paths, restart } = await company();
    const defaults = store.get();
    const before = store.update({ profile: { name: 'Ada' }, providers: { ollama: { name: 'Mine' } } });
    if (text === undefined) rmSync(file);
    else writeFileSync(file, text);
    if (runs) store.fromDisk();
    expect(restart().get()).toEqual(defaults);
    renameSync(join(paths.data, 'settings.before-defaults.json'), file);
    expect(restart().get()).toEqual(before);
  });

  it('resets missing sections and drops what is no longer known', async () => {
    const { store, file, log } = await company();
    const defaults = store.get();
    store.update({ profile: { name: 'Ada' } });
    writeFileSync(file, '{ "org": {}, "voice": { "ttsVoice": "Anna", "pitch": 2 }, "day": null }');
    expect([store.held(), store.get()]).toEqual([[], defaults]);
    expect(log.entries.at(-1)?.fields).toEqual({ keys: ['org', 'voice.pitch', 'voice.ttsVoice'] });
  });

  it.each([
    ['{ "profile": { "name": "half', 'is not valid JSON'],
    ['[1, 2]', 'is not a JSON object'],
    [' \n', 'is empty'],
    ['{}\0', 'is not a text file'],
    ['{}'.padEnd(1024 * 1024 + 1), 'is too large to use'],
  ])('that cannot be used stays untouched, and is kept when the app must write (%#)', async (broken, problem) => {
    const { store, file, text, rejected } = await company();
    store.update({ profile: { name: 'Ada' } });
    writeFileSync(file, broken);
    expect([store.held(), store.notice()]).toEqual([[], `settings.json ${problem}. ${staying}`]);
    expect(text()).toBe(broken);
    expect(store.update({ profile: { company: 'Looms' } }).profile.name).toBe('Ada');
    expect([rejected() === broken, store.notice()]).toEqual([true, undefined]);
  });

  it('is moved aside when it cannot be copied, and not written over when it cannot be kept at all', async () => {
    const { store, file, paths, text, rejected } = await company();
    const [copy, elsewhere] = [join(paths.data, 'settings.rejected.json'), join(paths.data, 'mine.json')];
    writeFileSync(file, '{ half');
    mkdirSync(copy);
    expect(() => store.update({ profile: { name: 'Ada' } })).toThrow('could not be saved');
    expect(text()).toBe('{ half');

    for (const path of [copy, file]) rmSync(path, { recursive: true });
    writeFileSync(elsewhere, 'linked');
    symlinkSync(elsewhere, file);
    store.update({ profile: { name: 'Ada' } });
    expect(rejected()).toBe('linked');
  });

  it('is harmless whatever names it holds', async () => {
    const { store, file, text, restart } = await company();
    const evil = '"__proto__": { "polluted": true }, "constructor": { "prototype": { "polluted": true } }';
    writeFileSync(file, `{ ${evil}, "a\\nb": 1, "profile": { ${evil} }, "providers": { ${evil} } }`);
    expect(store.held()).toEqual(['__proto__', 'constructor', 'a\nb']);
    const settings = store.update(JSON.parse(`{ "providers": { ${evil} }, "calls": { "devices": { ${evil} } } }`));
    expect([settings.providers, settings.calls]).toStrictEqual([undefined, { devices: {} }]);
    expect([{}, settings, settings.profile].some((object) => 'polluted' in object)).toBe(false);
    expect(text()).toContain('"__proto__": { "polluted": true }');
    expect(restart().held()).toHaveLength(3);
  });
});

describe('the security section', () => {
  const refusal = `settings.json: security was not applied (the security settings change only in Settings › Security; the edit is kept in settings.rejected.json). ${staying}`;

  it('refuses an edit of the file and keeps it, while the rest of that edit applies', async () => {
    const { store, edit, text, rejected } = await company();
    store.update({ security: { mode: 'secure' } });
    const edited = edit({ '"mode": "secure"': '"mode": "trust"', '"name": ""': '"name": "Ada"' });
    expect([store.held(), store.notice(), rejected()]).toEqual([[], refusal, edited]);
    expect(store.get()).toMatchObject({ security: { mode: 'secure' }, profile: { name: 'Ada' } });
    expect(text()).toContain('"mode": "secure"');
  });

  it.each([
    ['edited', '{ "security": { "mode": "trust" } }'],
    ['made invalid', '{ "security": { "mode": "none" } }'],
    ['emptied', ''],
    ['broken', '{'],
    ['deleted', undefined],
  ])('stays in force when the file was %s while the app was closed', async (_, content) => {
    const { store, file, restart } = await company();
    store.update({ security: { mode: 'secure' } });
    if (content === undefined) rmSync(file);
    else writeFileSync(file, content);
    expect([restart().get().security, restart().get().security]).toEqual(Array(2).fill({ mode: 'secure' }));
  });

  it('is guarded from the very first start', async () => {
    const { edit, restart } = await company();
    edit({ '"pcUse": null': '"pcUse": "team"' });
    const store = restart();
    expect([store.get().security, store.notice()]).toEqual([undefined, refusal]);
  });

  it('is the old or the new one wherever the app ends during its change, and no outside edit', async () => {
    const { store, kv, file, text, restart } = await company();
    const place = ['settings.security', 'applied'] as const;
    const left: [record: unknown, file: string][] = [];
    const leave = () => left.push([kv.get(...place), text()]);
    const set = kv.set.bind(kv);
    const spy = vi.spyOn(kv, 'set').mockImplementation((...row) => {
      leave();
      set(...row);
      leave();
    });
    store.update({ security: { mode: 'secure' } });
    spy.mockRestore();
    const found = left.map(([record, content]) => {
      kv.set(...place, record, 0);
      writeFileSync(file, content);
      const again = restart();
      return [again.get().security?.mode, again.notice()];
    });
    expect(found).toEqual(found.map((_, at) => [at < 2 ? undefined : 'secure', undefined]));
  });

  it('changes only where a start will know of it', async () => {
    const { store, kv, restart } = await company();
    const full = vi.spyOn(kv, 'set').mockImplementation(() => {
      throw Object.assign(new Error(), { code: 'SQLITE_FULL' });
    });
    expect(() => store.update({ security: { mode: 'secure' } })).toThrow('The disk is full.');
    full.mockRestore();
    expect([store.get().security, restart().get().security, restart().notice()]).toEqual(Array(3).fill(undefined));
  });
});
