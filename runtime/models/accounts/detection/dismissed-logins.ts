import type { Services } from '../../../services.ts';

const maxKeys = 100;

/** The logins and servers that are not offered again: dismissed on this PC, or declined for the whole company. */
export class DismissedLogins {
  constructor(private readonly services: Pick<Services, 'kv' | 'clock' | 'settings'>) {}

  keys(): string[] {
    return [...this.#local(), ...this.#declined()];
  }

  /** Whether this company had an account there, and removed it or moved it to another home. */
  isGivenUp(key: string): boolean {
    return this.#local().includes(key);
  }

  dismiss(keys: string[]): void {
    if (keys.length > 0) this.#setLocal(appended(this.#local(), keys));
  }

  decline(keys: string[]): void {
    this.#setDeclined(appended(this.#declined(), keys));
  }

  /** Takes the keys off both lists. */
  restore(keys: string[]): void {
    const [local, declined] = [this.#local(), this.#declined()];
    const stays = (key: string) => !keys.includes(key);
    if (!local.every(stays)) this.#setLocal(local.filter(stays));
    if (!declined.every(stays)) this.#setDeclined(declined.filter(stays));
  }

  #local(): string[] {
    return this.services.kv.get<string[]>('accounts', 'dismissed') ?? [];
  }

  #declined(): string[] {
    return this.services.settings.get().preferences?.declinedLogins ?? [];
  }

  #setLocal(keys: string[]): void {
    this.services.kv.set('accounts', 'dismissed', keys, this.services.clock.now());
  }

  #setDeclined(declinedLogins: string[]): void {
    this.services.settings.update({ preferences: { declinedLogins } });
  }
}

function appended(list: string[], keys: string[]): string[] {
  return [...list.filter((key) => !keys.includes(key)), ...keys].slice(-maxKeys);
}
