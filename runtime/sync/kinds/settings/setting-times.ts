import type { Services } from '../../../services.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import { type DatedValues, isLater, isUnset } from './dated-values.ts';
import { type SettingsUnit, valuesOf } from './settings-units.ts';

const timesNamespace = 'sync.settings-times';
const heldNamespace = 'sync.settings';
/** A later edit has to beat the merges that other PCs made of the one before. */
const editStep = 10;

type Needs = Pick<Services, 'kv' | 'settings' | 'numbers' | 'clock'>;
/** By name: when it changed, and the hash of what it is since. */
type Noted = Record<string, { at: number; h: string }>;

/** When each shared setting changed here, and what this PC holds of others without following it. */
export class SettingTimes {
  constructor(private readonly services: Needs) {}

  /** What this PC follows. */
  own(unit: SettingsUnit): DatedValues {
    const { kv, settings, clock } = this.services;
    const noted = kv.get<Noted>(timesNamespace, unit.key);
    const held = this.held(unit.key);
    const values = valuesOf(settings.get(), unit);
    const dated: DatedValues = {};
    for (const name of new Set([...Object.keys(values), ...Object.keys(noted ?? {})])) {
      const value = values[name] ?? null;
      const before = noted?.[name];
      if (before?.h === canonicalHash(value)) dated[name] = { value, at: before.at };
      else if (before)
        dated[name] = { value, at: Math.max(clock.now(), before.at + editStep, (held[name]?.at ?? 0) + editStep) };
      else if (!isUnset(value)) dated[name] = { value, at: noted ? clock.now() : this.#fromBefore() };
    }
    return dated;
  }

  /** As other PCs get them. */
  all(unit: SettingsUnit): DatedValues {
    const all = this.own(unit);
    for (const [name, dated] of Object.entries(this.held(unit.key))) if (isLater(dated, all[name])) all[name] = dated;
    return all;
  }

  note(unit: SettingsUnit, dated = this.own(unit)): void {
    const { kv, clock, settings } = this.services;
    const values = valuesOf(settings.get(), unit);
    const noted = Object.entries(dated).map(([name, { at }]) => [name, { at, h: canonicalHash(values[name] ?? null) }]);
    kv.set(timesNamespace, unit.key, Object.fromEntries(noted), clock.now());
  }

  /** Whether something is otherwise than it was noted. */
  isNews(unit: SettingsUnit): boolean {
    const noted = this.services.kv.get<Noted>(timesNamespace, unit.key);
    return noted !== undefined && Object.entries(this.own(unit)).some(([name, { at }]) => noted[name]?.at !== at);
  }

  isNoted(unit: SettingsUnit): boolean {
    return this.services.kv.has(timesNamespace, unit.key);
  }

  held(key: string): DatedValues {
    return this.services.kv.get<DatedValues>(heldNamespace, key) ?? {};
  }

  hold(key: string, held: DatedValues): void {
    const { kv, clock } = this.services;
    if (Object.keys(held).length > 0) kv.set(heldNamespace, key, held, clock.now());
    else if (kv.has(heldNamespace, key)) kv.delete(heldNamespace, key);
  }

  heldKeys(): string[] {
    return this.services.kv.list(heldNamespace).map(({ key }) => key);
  }

  /** The longer a device is in the company, the later: its settings stand against a newcomer's. */
  #fromBefore(): number {
    const { numbers, clock } = this.services;
    return -(numbers.device(numbers.self()?.device ?? 0)?.addedAt ?? clock.now());
  }
}
