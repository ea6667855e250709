import { isDeepStrictEqual } from 'node:util';
import { OstrelError } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { pcTroubleBehind, pcTroubleText } from '../../../common/pc-trouble.ts';
import type { Settings, SettingsPatch } from '../../../common/settings/settings.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { resolveZone } from '../../../common/time/zone.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { dataEntries } from '../data-entries.ts';
import type { EventBus } from '../event-bus.ts';
import type { KvStore } from '../kv-store.ts';
import type { DataFolderWatcher } from '../watcher/data-folder-watcher.ts';
import {
  announceSecurity,
  appliedSecurity,
  rememberSecurity,
  sameSecurity,
  securityBeforeCut,
  withSecurityOf,
} from './applied-security.ts';
import { applySettingsData, type HeldSections, type SettingsProblem } from './apply-settings-data.ts';
import { renderSettingsFile } from './file/render-settings.ts';
import { SettingsFile } from './file/settings-file.ts';
import { mergeSettings, pruneOptionalSections } from './merge-settings.ts';
import { buildDefaults } from './registry/registry.ts';
import { checkSettingsPatch, validateSettings } from './validate-settings.ts';

const lastGood = ['settings', 'lastGood'] as const;
const reassurance = 'The last good values stay until the file is fixed.';

interface SettingsStoreOptions {
  bus: EventBus;
  clock: Clock;
  kv?: KvStore;
  log?: Log;
  /** Without one the settings live in memory only. */
  dataDir?: string;
  watcher?: DataFolderWatcher;
  timezone?: string;
}

/** The settings in force, and what of the file is not. */
interface State {
  settings: Settings;
  held: HeldSections;
  problems: SettingsProblem[];
  /** Why the file as a whole cannot be used. */
  whole?: string;
}

const securityRefusal: SettingsProblem = {
  section: 'security',
  detail: 'the security settings change only in Settings › Security; the edit is kept in settings.rejected.json',
};

/** The one owner of a company's settings. They change through `update` and through the person's edits of the file. */
export class SettingsStore {
  readonly #defaults: Settings;
  readonly #file: SettingsFile | undefined;
  readonly #offWatch: (() => void) | undefined;
  readonly #noticeListeners = new Set<() => void>();
  #state: State | undefined;

  constructor(private readonly options: SettingsStoreOptions) {
    const { dataDir, clock, log, watcher, timezone = resolveZone() } = options;
    this.#defaults = buildDefaults(timezone);
    if (dataDir === undefined) return;
    this.#file = new SettingsFile({ dataDir, context: this.#defaults.profile, clock, log, writes: watcher });
    this.#offWatch = watcher?.register(dataEntries.settings, () => this.fromDisk());
  }

  /** As the person at this PC has them; for somebody else's, ask `settingsOf`. A copy, which the caller may keep and change. */
  get(): Settings {
    return structuredClone(this.#loaded().settings);
  }

  /** The owner's name is asked for with each of many people. */
  profileName(): string {
    return this.#loaded().settings.profile.name;
  }

  /** A refused change, and one that cannot be saved, changes nothing. Any object is checked, whatever its type says. */
  update(patch: SettingsPatch | JsonObject): Settings {
    checkSettingsPatch(patch);
    this.options.watcher?.ensure();
    const before = this.#current();
    const settings = mergeSettings(before.settings, patch, this.#defaults);
    validateSettings(settings);
    pruneOptionalSections(settings, this.#defaults.profile);

    // The app's change of a section replaces the person's unapplied edit of it.
    const held = new Map([...before.held].filter(([name]) => !Object.hasOwn(patch, name)));
    const state = { settings, held, problems: before.problems.filter(({ section }) => held.has(section)) };
    const failure = this.#announce(before, state) ?? this.#write(state);
    if (failure) {
      this.#remember(before);
      throw new OstrelError('unavailable', `The settings could not be saved. ${whyNotWritten(failure)}`);
    }
    this.#take(state);
    if (!sameSecurity(settings, before.settings))
      guarded(this.options.log, 'security section is not on the disk yet', () => this.options.kv?.toDisk());
    this.options.bus.emit('settings.updated', this.get());
    return structuredClone(settings);
  }

  notice(): string | undefined {
    const { whole, problems } = this.#loaded();
    return settingsNotice(whole, problems);
  }

  /** Hears a notice come, change or go. A mended file that changes no value is announced nowhere else. */
  onNoticeChange(listener: () => void): () => void {
    this.#noticeListeners.add(listener);
    return () => void this.#noticeListeners.delete(listener);
  }

  /** The sections whose edit in the file is not applied. */
  held(): string[] {
    return [...this.#current().held.keys()];
  }

  /** Whether the person's last edit was copied to settings.rejected.json. A section that is only held is not. */
  editCopied(): boolean {
    return this.#current().problems.includes(securityRefusal);
  }

  /** Takes an outside edit of the file in. */
  fromDisk(): void {
    if (!this.#file?.changed()) return;
    const before = this.#state?.settings;
    const { settings } = this.#take(this.#load());
    if (!isDeepStrictEqual(settings, before)) this.options.bus.emit('settings.updated', this.get());
  }

  close(): void {
    this.#offWatch?.();
  }

  #loaded(): State {
    return this.#state ?? this.#take(this.#load());
  }

  /** With an edit that the watcher has not reported yet. */
  #current(): State {
    if (this.#state) this.fromDisk();
    return this.#loaded();
  }

  #load(): State {
    const { kv } = this.options;
    const parsed = this.#file?.read();
    const inForce = this.#state?.settings;
    const reference = inForce ?? (kv && appliedSecurity(kv));
    const before = inForce ?? (kv ? lastGoodSettings(kv, this.#defaults) : this.#defaults);
    // Deleting the file while the app is closed is the way to start from the defaults, as is "{}".
    const base = inForce || parsed ? before : this.#defaults;
    const lastGood = withSecurityOf(reference ?? {}, base);
    const unchanged: State = { settings: lastGood, held: new Map(), problems: [] };

    if (parsed && 'whole' in parsed) {
      // The person's text stays as it is until they fix it or the app has a change to save.
      this.#file?.keepCopy();
      return { ...unchanged, whole: parsed.whole };
    }
    const state = parsed ? this.#apply(parsed.data, lastGood, reference !== undefined) : unchanged;
    const dropsAll = !parsed || Object.keys(parsed.data).length === 0;
    if (dropsAll && !this.#keepBefore(before, state.settings)) {
      return { ...unchanged, whole: 'settings.json asks for the defaults, but the earlier settings cannot be kept' };
    }
    this.#write(state);
    return state;
  }

  #apply(data: JsonObject, lastGood: Settings, guardSecurity: boolean): State {
    const { settings, held, problems, dropped } = applySettingsData(data, lastGood, this.#defaults);
    if (dropped.length > 0) {
      this.options.log?.info('settings no longer known, left out of settings.json', { keys: dropped });
    }
    const { kv } = this.options;
    const cutOff = this.#state ? undefined : kv && securityBeforeCut(kv);
    const isOwn = [lastGood, cutOff].some((own) => own && sameSecurity(settings, own)) && !held.has('security');
    if (!guardSecurity || isOwn) return { settings, held, problems };
    this.#file?.keepCopy();
    held.delete('security');
    return { settings: withSecurityOf(lastGood, settings), held, problems: [...problems, securityRefusal] };
  }

  #keepBefore(before: Settings, now: Settings): boolean {
    const isSame = isDeepStrictEqual(withSecurityOf(now, before), now);
    return isSame || (this.#file?.keepBefore(renderSettingsFile(before, this.#defaults.profile)) ?? true);
  }

  #write({ settings, held, problems }: State): unknown {
    const details = new Map(problems.map(({ section, detail }) => [section, detail]));
    return this.#file?.write(renderSettingsFile(settings, this.#defaults.profile, held, details));
  }

  /** Gives why the change cannot be kept. */
  #announce(before: State, { settings }: State): unknown {
    const { kv, clock } = this.options;
    try {
      if (kv) announceSecurity(kv, settings, before.settings, clock.now());
      return undefined;
    } catch (error) {
      return error;
    }
  }

  #remember({ settings }: State): void {
    const { kv, clock, log } = this.options;
    if (kv) guarded(log, 'security section not kept', () => rememberSecurity(kv, settings, clock.now()));
  }

  #take(state: State): State {
    const { kv, clock, log } = this.options;
    const noticeBefore = this.#state && this.notice();
    this.#state = state;
    const detail = this.notice();
    if (detail && detail !== noticeBefore) log?.warn('settings.json not fully applied', { detail });
    if (detail !== noticeBefore) for (const listener of this.#noticeListeners) listener();
    if (kv && !state.whole) {
      this.#remember(state);
      guarded(log, 'last good settings not kept', () => rememberLastGood(kv, state.settings, clock.now()));
    }
    return state;
  }
}

function whyNotWritten(failure: unknown): string {
  const trouble = pcTroubleBehind(failure);
  if (trouble && trouble !== 'no_rights') return pcTroubleText(trouble);
  return 'Look whether your user account may change settings.json in the Tamsel folder, then try again.';
}

/**
 * What a start falls back on for whatever of settings.json it cannot use. With the defaults in their place, one
 * typo would switch on what the person had switched off, and the app's next change would make that final.
 */
function lastGoodSettings(kv: KvStore, defaults: Settings): Settings {
  const stored = kv.get(...lastGood);
  // Checked like a file, since another version of the app may have stored it.
  return isPlainObject(stored) ? applySettingsData(stored, defaults, defaults).settings : defaults;
}

/** Without the security section, which has a record of its own. */
function rememberLastGood(kv: KvStore, { security: _, ...settings }: Settings, at: number): void {
  if (!isDeepStrictEqual(kv.get(...lastGood), settings)) kv.set(...lastGood, settings, at);
}

/** One line on what is wrong with settings.json: with the file as a whole, or else with its sections. */
function settingsNotice(whole: string | undefined, problems: SettingsProblem[]): string | undefined {
  if (whole) return `${whole}. ${reassurance}`;
  const [first] = problems;
  if (!first) return undefined;
  const sections = [...new Set(problems.map(({ section }) => section))];
  const verb = sections.length > 1 ? 'were' : 'was';
  return `settings.json: ${sections.join(', ')} ${verb} not applied (${first.detail}). ${reassurance}`;
}
