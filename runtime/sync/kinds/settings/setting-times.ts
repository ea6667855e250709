import type { Services } from '../../../services.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import { ChangeTimes, type Prints } from '../change-times.ts';
import { type DatedValues, isLater, isUnset } from '../dated-values.ts';
import { type SettingsUnit, valuesOf } from './settings-units.ts';

const heldNamespace = 'sync.settings';

/** When each shared setting changed here, and what this PC holds of others without following it. */
export class SettingTimes {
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

  isNews(unit: SettingsUnit): boolean {
    return this.#times.isNews(unit.key, this.#prints(unit));
  }

  isNoted(unit: SettingsUnit): boolean {
    return this.#times.isNoted(unit.key);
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

  #prints(unit: SettingsUnit): Prints {
    const values = Object.entries(valuesOf(this.services.settings.get(), unit));
    return Object.fromEntries(values.map(([name, value]) => [name, isUnset(value) ? '' : canonicalHash(value)]));
  }
}
