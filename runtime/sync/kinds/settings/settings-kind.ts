import { attempt } from '../../../../common/attempt.ts';
import { canonicalJson } from '../../../../common/canonical-json.ts';
import { humanId } from '../../../../common/ids.ts';
import { asObject, type JsonObject, ownValue } from '../../../../common/json.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import { quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { mergeSettings } from '../../../storage/settings/merge-settings.ts';
import {
  type KeyDefinition,
  loosenedBrake,
  type SectionDefinition,
} from '../../../storage/settings/registry/definitions.ts';
import {
  buildDefaults,
  isSettingsSection,
  ownSettingsIn,
  sectionDefinition,
  settingsRegistry,
} from '../../../storage/settings/registry/registry.ts';
import { validateSettings } from '../../../storage/settings/validate-settings.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import {
  addsTo,
  ChangeTimes,
  type Dated,
  type DatedValues,
  isLater,
  isUnset,
  laterOf,
  type Prints,
  withoutOldRemovals,
} from '../dated-values.ts';
import type { Arrival, HowWritten, RecordKind, ReportChange } from '../sync-kind.ts';
import { ownConnectionsBeside } from './own-connections.ts';

const maxHeldUnits = 100;
const maxHeldLength = 262_144;
/** In place of a name, for a unit that this version of the app does not know. */
const whole = '';

const heldNamespace = 'sync.settings';
/** Whose settings this PC last told apart from the company's. Nobody's: it has followed the owner's since before version 0.3.60. */
export const settingsDividedFor = ['sync', 'settings divided for'] as const;

type Units = ReadonlyMap<string, SettingsUnit>;

const ownersUnits = unitsAt(humanId);

const mark = '\n';

type Needs = Pick<
  Services,
  'settings' | 'secrets' | 'pcs' | 'security' | 'kv' | 'numbers' | 'clock' | 'bus' | 'sync' | 'notifications'
>;

/**
 * What of settings.json is the company's or its person's, merged setting by setting. At a partner's PC, what the owner has for
 * themselves is held like the settings of a newer app: other PCs get it from here, and this one doesn't follow it.
 */
export class SettingsKind implements RecordKind {
  readonly name = 'settings';
  readonly #times: SettingTimes;
  /** What was last told, so that a window that is drawn wider makes no work. */
  readonly #told = new Map<string, string>();
  #taking = false;
  #divided?: { person: string; units: Units };

  constructor(private readonly services: Needs) {
    this.#times = new SettingTimes(services);
  }

  /** As this PC joins, its person may become a partner of the company's owner. */
  get #units(): Units {
    const person = this.services.pcs.person();
    if (this.#divided?.person !== person) {
      this.#divided = { person, units: unitsAt(person) };
      this.#divide(this.#divided);
    }
    return this.#divided.units;
  }

  /** What a partner has for themselves is no news of the company's. */
  #divide({ person, units }: { person: string; units: Units }): void {
    const { kv, clock } = this.services;
    const before = kv.get<string>(...settingsDividedFor);
    if (before === person) return;
    for (const [key, owners] of ownersUnits) {
      const unit = units.get(key);
      if (!unit || ownSettingsIn(owners.section).length === 0) continue;
      // They led another company, whose owner's settings are held here.
      if (before && before !== humanId) this.#times.forget(key);
      const left = this.#times.takeOut(owners, (name) => !unit.holds(settingOf(name)));
      if (!before) this.#times.hold(key, { ...left, ...this.#times.held(key) });
    }
    for (const unit of units.values()) if (!this.#times.isNoted(unit)) this.#times.note(unit);
    kv.set(...settingsDividedFor, person, clock.now());
  }

  keys(): string[] {
    const units = this.#units;
    return [...units.keys(), ...this.#times.heldKeys().filter((key) => !units.has(key))];
  }

  read(key: string): JsonObject | undefined {
    const unit = this.#units.get(key);
    if (unit) return stateOf(unit, this.#times.all(unit));
    return this.#times.held(key)[whole]?.value as JsonObject | undefined;
  }

  has(key: string): boolean {
    return this.read(key) !== undefined;
  }

  settle(key: string): void {
    const unit = this.#units.get(key);
    if (unit) this.#times.note(unit);
  }

  write(key: string, state: JsonObject, arrival: Arrival): HowWritten {
    const unit = this.#units.get(key);
    if (!unit) {
      if (isOfNewerApp(key)) this.#hold(key, state, arrival.at);
      return undefined;
    }
    const known = this.#times.all(unit);
    const names = Object.keys(valuesOf(this.services.settings.get(), unit));
    const theirs = datedValues(unit, state, names, arrival.at);
    const ours = key === 'providers' ? { ...known, ...ownConnectionsBeside(this.services, known, theirs) } : known;
    this.#take(unit, laterOf(ours, theirs));
    return addsTo(ours, theirs) ? 'merged' : undefined;
  }

  drop(): void {}

  /** What others have for themselves counts here, too: their to-dos ring as their day begins. */
  emit(key: string): void {
    const { bus, settings } = this.services;
    if (Object.keys(this.#times.held(key)).length > 0) bus.emit('settings.updated', settings.get());
  }

  listen(report: ReportChange): () => void {
    const { bus, sync } = this.services;
    for (const [key, unit] of this.#units) {
      // As this PC brings it along. Whatever changes from now on is an edit, however long the first link-up takes.
      if (!this.#times.isNoted(unit)) this.#times.note(unit);
      // Somebody may have edited the file while the app was closed.
      if (this.#times.isNews(unit) && sync.records.units.get(this.name, key)) report(this.name, key);
      this.#isNewsOf(unit);
    }
    this.#takeHeld(report);
    return bus.on('settings.updated', () => {
      if (this.#taking) return;
      for (const [key, unit] of this.#units) if (this.#isNewsOf(unit)) report(this.name, key);
      this.#takeHeld(report);
    });
  }

  #isNewsOf(unit: SettingsUnit): boolean {
    const now = JSON.stringify(valuesOf(this.services.settings.get(), unit));
    if (this.#told.get(unit.key) === now) return false;
    this.#told.set(unit.key, now);
    return true;
  }

  #hold(key: string, state: JsonObject, at: number): void {
    const isFull = () => this.#times.heldKeys().filter((held) => !this.#isOwnOfSomebody(held)).length >= maxHeldUnits;
    if (this.read(key) === undefined && !this.#isOwnOfSomebody(key) && isFull()) return;
    if (JSON.stringify(state).length <= maxHeldLength) this.#times.hold(key, { [whole]: { value: state, at } });
  }

  /** Each person of the company has a few, however many they are. */
  #isOwnOfSomebody(key: string): boolean {
    const [section = '', person = ''] = key.split('Of.');
    return isSettingsSection(section) && this.services.numbers.userOf(person) !== undefined;
  }

  /** Follows all that it may and can; the rest is held for the other PCs, and for later. */
  #take(unit: SettingsUnit, wanted: DatedValues): void {
    const { settings } = this.services;
    const before = this.#times.own(unit);
    const values = valuesOf(settings.get(), unit);
    const isStrict = this.#isStrict();
    const changes = Object.entries(wanted).filter(([name, { value }]) => !isSame(values[name] ?? null, value));
    const known = changes.filter(([name]) => unit.holds(settingOf(name)));
    const open = known.filter(([name, { value }]) => !(isStrict && isLoosening(unit, name, value, values[name])));
    const heldBefore = this.#times.held(unit.key);
    const refused = known.filter((one) => !open.includes(one) && heldBefore[one[0]]?.at !== one[1].at);
    this.#taking = true;
    try {
      const update = (some: [string, Dated][]) => {
        const now = valuesOf(settings.get(), unit);
        const next = { ...now, ...Object.fromEntries(some.map(([name, { value }]) => [name, value])) };
        return attempt(() => settings.update(patchFor(unit, now, withoutUnset(next)))) !== undefined;
      };
      const taken = open.length === 0 || update(open) ? open : open.filter((one) => update([one]));
      const held = changes.filter((change) => !taken.includes(change));
      const followed = { ...wanted };
      for (const [name] of held) {
        delete followed[name];
        if (before[name]) followed[name] = before[name];
      }
      this.#times.note(unit, followed);
      this.#times.hold(unit.key, Object.fromEntries(bounded(held)));
    } finally {
      this.#taking = false;
    }
    this.#isNewsOf(unit);
    for (const [name] of refused) this.#tellOfRefused(settingIn(unit.section, settingOf(name))?.about ?? name);
  }

  /** The person may have changed it themselves, and would take it for changed here. */
  #tellOfRefused(about: string): void {
    const [what = ''] = about.split(/[;:] \w+ = /);
    this.services.notifications.notify('this PC', {
      kind: 'important',
      title: 'A setting stays as it is on this PC',
      body: `It is on at another PC: ${quoted(what, 160)}. In Secure mode, this PC doesn’t follow: turn it on here, too, if you want that.`,
      route: '#/settings',
    });
  }

  /** The app or its security settings may be others by now. */
  #takeHeld(report: ReportChange): void {
    for (const key of this.#times.heldKeys()) {
      const unit = this.#units.get(key);
      const held = this.#times.held(key);
      if (!unit) continue;
      const state = held[whole];
      const known = state ? datedValues(unit, state.value as JsonObject, [], state.at) : held;
      const own = this.#times.own(unit);
      this.#take(unit, laterOf(own, known));
      // What this PC had for it already, no other has heard of.
      if (state && addsTo(own, known)) report(this.name, key);
    }
  }

  /** Here an agent would have to ask before it changes settings, so what one may have changed elsewhere waits too. */
  #isStrict(): boolean {
    const { mode, setup } = this.services.security.current();
    return mode === 'secure' && setup !== 'yes';
  }
}

/**
 * The settings as that person has them, who may sit at another PC. Those who have none of their own, such as colleagues who
 * lead nothing, go by the owner's.
 */
export function settingsOf(services: Pick<Services, 'settings' | 'kv' | 'pcs'>, personId: string): Settings {
  const { kv, pcs } = services;
  const here = services.settings.get();
  if (personId === pcs.person()) return here;
  const held = (key: string) => kv.get<DatedValues>(heldNamespace, key) ?? {};
  const owners = (section: SettingsSection) => {
    const units = [...ownersUnits.values()].filter((unit) => unit.section === section);
    const values = Object.entries(Object.assign({}, ...units.map(({ key }) => held(key))) as DatedValues);
    return gathered(Object.fromEntries(values.map(([name, { value }]) => [name, value])));
  };
  const theirs = (section: SettingsSection) => {
    const state = held(ownUnitKey(section, personId))[whole];
    return state && asObject(asObject(state.value).value);
  };
  const base = pcs.person() === humanId ? here : withOwn(here, owners);
  const settings = personId === humanId ? base : withOwn(base, theirs);
  const timezone = pcs.zoneOf(personId);
  return timezone ? { ...settings, profile: { ...settings.profile, timezone } } : settings;
}

function withOwn(settings: Settings, valuesIn: (section: SettingsSection) => JsonObject | undefined): Settings {
  const theirs = settingsRegistry.flatMap(({ key: section }) => {
    const values = valuesIn(section);
    if (!values) return [];
    return ownSettingsIn(section).map((name) => ({ section, name, value: ownValue(values, name) ?? null }));
  });
  const defaults = buildDefaults();
  const using = (base: Settings, some: typeof theirs) =>
    attempt(() => {
      const patch: Record<string, JsonObject> = {};
      for (const { section, name, value } of some) patch[section] = { ...patch[section], [name]: value };
      const merged = mergeSettings(base, patch, defaults);
      validateSettings(merged);
      return merged;
    });
  // Another version of the app may have sent them: what can't be used here leaves the others as they are.
  return using(settings, theirs) ?? theirs.reduce((all, one) => using(all, [one]) ?? all, settings);
}

/** When each shared setting changed here, and what this PC holds of others without following it. */
class SettingTimes {
  readonly #times: ChangeTimes;

  constructor(private readonly services: Pick<Services, 'kv' | 'settings' | 'numbers' | 'clock'>) {
    this.#times = new ChangeTimes(services, 'sync.settings-times');
  }

  /** What this PC follows. */
  own(unit: SettingsUnit): DatedValues {
    const values = valuesOf(this.services.settings.get(), unit);
    const held = Object.entries(this.held(unit.key)).map(([name, { at }]) => [name, at]);
    const times = this.#times.of(unit.key, this.#prints(unit), Object.fromEntries(held));
    return Object.fromEntries(Object.entries(times).map(([name, at]) => [name, { value: values[name] ?? null, at }]));
  }

  /** As other PCs get them. */
  all(unit: SettingsUnit): DatedValues {
    const all = this.own(unit);
    for (const [name, dated] of Object.entries(this.held(unit.key))) if (isLater(dated, all[name])) all[name] = dated;
    return all;
  }

  note(unit: SettingsUnit, dated = this.own(unit)): void {
    const times = Object.entries(dated).map(([name, { at }]) => [name, at]);
    this.#times.note(unit.key, this.#prints(unit), Object.fromEntries(times));
  }

  takeOut(unit: SettingsUnit, isTaken: (name: string) => boolean): DatedValues {
    const values = valuesOf(this.services.settings.get(), unit);
    const times = Object.entries(this.#times.takeOut(unit.key, this.#prints(unit), isTaken));
    return Object.fromEntries(times.map(([name, at]) => [name, { value: values[name] ?? null, at }]));
  }

  isNews(unit: SettingsUnit): boolean {
    return this.#times.isNews(unit.key, this.#prints(unit));
  }

  isNoted(unit: SettingsUnit): boolean {
    return this.#times.isNoted(unit.key);
  }

  held(key: string): DatedValues {
    return this.services.kv.get<DatedValues>(heldNamespace, key) ?? {};
  }

  forget(key: string): void {
    this.#times.forget(key);
    this.hold(key, {});
  }

  hold(key: string, held: DatedValues): void {
    const { kv, clock } = this.services;
    if (Object.keys(held).length > 0) kv.set(heldNamespace, key, held, clock.now());
    else if (kv.has(heldNamespace, key)) kv.delete(heldNamespace, key);
  }

  heldKeys(): string[] {
    return this.services.kv.list(heldNamespace).map(({ key }) => key);
  }

  #prints(unit: SettingsUnit): Prints {
    const values = Object.entries(valuesOf(this.services.settings.get(), unit));
    return Object.fromEntries(values.map(([name, value]) => [name, isUnset(value) ? '' : canonicalHash(value)]));
  }
}

function stateOf({ single }: SettingsUnit, values: DatedValues): JsonObject {
  const given = Object.entries(values).filter(([, { value }]) => value !== null);
  const settings = gathered(Object.fromEntries(given.map(([name, { value }]) => [name, value])));
  return {
    value: single ? (settings[single] ?? null) : settings,
    at: Object.fromEntries(Object.entries(values).map(([name, { at }]) => [name, at])),
  };
}

/** Without times of its own, each setting is as old as the whole; one that is left out was taken back. */
function datedValues(unit: SettingsUnit, state: JsonObject, names: string[], changedAt: number): DatedValues {
  const values = spread(unit, unit.single ? { [unit.single]: state.value } : asObject(state.value));
  const times = state.at === undefined ? undefined : asObject(state.at);
  const all = new Set([
    ...Object.keys(values),
    ...Object.keys(times ?? {}),
    ...(times || changedAt === 0 ? [] : names),
  ]);
  const dated = [...all]
    .filter((name) => isEntryOrSetting(unit, name))
    .flatMap((name): [string, Dated][] => {
      const value = ownValue(values, name) ?? null;
      const at = times ? Number(ownValue(times, name)) : changedAt;
      return !Number.isSafeInteger(at) || (at <= 0 && isUnset(value)) ? [] : [[name, { value, at }]];
    });
  return withoutOldRemovals(Object.fromEntries(dated));
}

/** Those for which there is room. No version of the app sends as much. */
function bounded(held: [string, Dated][]): [string, Dated][] {
  let room = maxHeldLength;
  return held.filter((one) => {
    const { length } = JSON.stringify(one);
    if (length > room) return false;
    room -= length;
    return true;
  });
}

function withoutUnset(values: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value !== null));
}

function isSame(a: unknown, b: unknown): boolean {
  return canonicalJson(a) === canonicalJson(b);
}

/** Settings that travel as one. */
interface SettingsUnit {
  key: string;
  section: SettingsSection;
  /** The one key whose bare value travels; else an object does. */
  single?: string;
  /** Whether this version of the app has such a key in it. */
  holds(name: string): boolean;
}

/** At the PCs of a partner, the company's lack what each has for themselves; theirs has units of its own. */
function unitsAt(person: string): Units {
  const units = settingsRegistry.flatMap((definition) => {
    const own = ownSettingsIn(definition.key);
    if (person === humanId || own.length === 0) return unitsOf(definition);
    const section = definition.key;
    return [
      ...unitsOf(definition).map((unit) => ({
        ...unit,
        holds: (name: string) => unit.holds(name) && !own.includes(name),
      })),
      { key: ownUnitKey(section, person), section, holds: (name: string) => own.includes(name) },
    ];
  });
  return new Map(units.map((unit) => [unit.key, unit]));
}

/**
 * What somebody's own PC tells of a section, where the settings don't come by themselves. The company's other PCs get it from here.
 * `times`: when each was chosen there, for another PC of theirs may know no better than the usual.
 */
export function holdSettingsOf(
  { sync, kv, clock }: Pick<Services, 'sync' | 'kv' | 'clock'>,
  section: SettingsSection,
  person: string,
  value: JsonObject,
  times?: Record<string, number>,
): void {
  const [key, now] = [ownUnitKey(section, person), clock.now()];
  const known = asObject(kv.get<DatedValues>(heldNamespace, key)?.[whole]?.value);
  if (!times && isSame(known.value, value)) return;
  const dated = (state: JsonObject, names?: string[]): DatedValues => {
    const [values, at] = [asObject(state.value), asObject(state.at) as Record<string, number>];
    const told = Object.entries(at).filter(([name]) => !names || names.includes(name));
    return Object.fromEntries(told.map(([name, time]) => [name, { value: values[name] ?? null, at: time }]));
  };
  const own = ownSettingsIn(section);
  const nows = Object.fromEntries(own.map((name) => [name, now]));
  // Of what is held, a PC with a later version may know more.
  const all = Object.entries(laterOf(dated(known), dated({ value, at: times ?? nows }, own)));
  const next = {
    value: withoutUnset(Object.fromEntries(all.map(([name, { value }]) => [name, value]))),
    at: Object.fromEntries(all.map(([name, { at }]) => [name, at])),
  };
  if (isSame(known, next)) return;
  kv.set(heldNamespace, key, { [whole]: { value: next, at: now } } satisfies DatedValues, now);
  sync.records.changed('settings', key);
}

export function hasSettingsOf({ kv }: Pick<Services, 'kv'>, section: SettingsSection, person: string): boolean {
  return kv.has(heldNamespace, ownUnitKey(section, person));
}

/** Versions before 0.3.60 keep and pass on what they do not know. */
function ownUnitKey(section: SettingsSection, person: string): string {
  return `${section}Of.${person}`;
}

function unitsOf({ key: section, free, keys }: SectionDefinition): SettingsUnit[] {
  if (free) return [{ key: section, section, holds: () => true }];
  const going = (sent: 'alone' | 'with its section') => keys.flatMap(({ key, way }) => (way.sent === sent ? key : []));
  const [group, alone] = [going('with its section'), going('alone')];
  return [
    ...(group.length > 0 ? [{ key: section, section, holds: (name: string) => group.includes(name) }] : []),
    ...alone.map((single) => ({
      key: `${section}.${single}`,
      section,
      single,
      holds: (name: string) => name === single,
    })),
  ];
}

/** A unit of a newer version of the app: kept until this one knows it. */
function isOfNewerApp(key: string): boolean {
  const [section = '', name = ''] = key.split('.');
  if (!/^[a-z][a-zA-Z\d]{0,40}(\.[a-zA-Z]\w{0,60})?$/.test(key)) return false;
  const known = sectionDefinition(section);
  return !known || (!staysWhole(known) && !known.keys.some(({ key }) => key === name));
}

/** Whatever a newer version adds to such a section is about one PC, too. */
function staysWhole({ free, keys }: SectionDefinition): boolean {
  return !free && keys.every(({ way }) => way.sent === 'nowhere');
}

/** No agent of a PC in a milder mode may set that for one in Secure mode. */
function isLoosening({ section }: SettingsUnit, name: string, value: unknown, here: unknown): boolean {
  const setting = settingIn(section, settingOf(name));
  return setting !== undefined && loosenedBrake(setting, value, here) !== undefined;
}

/** What `settings.update` takes to change the section's values from the ones into the others. */
function patchFor({ section }: SettingsUnit, before: JsonObject, after: JsonObject): JsonObject {
  return { [section]: replacing(gathered(before), gathered(after)) };
}

/** A patch merges objects key by key, so what the new value lacks has to go by name. */
function replacing(current: unknown, next: unknown): unknown {
  const [before, after] = [asObject(current), asObject(next)];
  if (before !== current || after !== next) return next;
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])];
  return Object.fromEntries(
    names.map((name) => [name, replacing(ownValue(before, name), ownValue(after, name) ?? null)]),
  );
}

function valuesOf(settings: Settings, unit: SettingsUnit): JsonObject {
  const values = Object.entries(asObject(settings[unit.section]));
  return spread(unit, Object.fromEntries(values.filter(([name]) => unit.holds(name))));
}

/** Each entry of a growing list by itself. */
function spread({ section }: SettingsUnit, values: JsonObject): JsonObject {
  const settings = Object.entries(values).flatMap(([name, value]): [string, unknown][] => {
    const setting = settingIn(section, name);
    return setting?.type === 'array' && setting.grows && Array.isArray(value)
      ? value.map((entry) => [`${name}${mark}${entry}`, true])
      : [[name, value]];
  });
  return Object.fromEntries(settings);
}

/** The entries as a list again, in their order. */
function gathered(settings: JsonObject): JsonObject {
  const values: JsonObject = {};
  for (const [name, value] of Object.entries(settings)) {
    const [list = '', entry] = name.split(mark);
    if (entry === undefined) values[name] = value;
    else values[list] = [...((values[list] as string[] | undefined) ?? []), entry];
  }
  return values;
}

/** Only a list that grows has entries of its own. */
function isEntryOrSetting({ section }: SettingsUnit, name: string): boolean {
  const setting = settingIn(section, settingOf(name));
  return !name.includes(mark) || (setting?.type === 'array' && setting.grows);
}

/** The setting that an entry belongs to. */
function settingOf(name: string): string {
  return name.split(mark)[0] ?? name;
}

function settingIn(section: SettingsSection, name: string): KeyDefinition | undefined {
  return sectionDefinition(section)?.keys.find(({ key }) => key === name);
}
