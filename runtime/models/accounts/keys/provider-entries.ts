import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { type ConnectionEntries, connectionEntry, protocolFor } from '../../../../common/models/connection-entry.ts';
import { defaultBaseUrl } from '../../../../common/models/provider-catalog.ts';
import { isMediaProvider } from '../../../../common/models/providers.ts';
import { type Connection, resolveConnection } from '../../../../common/models/resolve-connection.ts';
import type { Account } from '../../../../common/records/account.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { AccountsService } from '../accounts-service.ts';
import { forgetAccount } from '../remove-account.ts';
import { freeEntryId } from './free-entry-id.ts';
import { handleOfKey } from './key-secrets.ts';
import { sameConnection } from './same-connection.ts';

/** The section `providers` of settings.json. The accounts follow it, whether the app or the person changed it. */
export class ProviderEntries {
  #synced: string | undefined;
  #checking = false;

  constructor(private readonly accounts: AccountsService) {}

  /** Gives the function that stops following. The first sync checks nothing: the engines are built later. */
  follow(): () => void {
    const { bus, settings, log } = this.accounts.services;
    const sync = () => guarded(log, 'providers of settings.json not taken in', () => this.sync());
    sync();
    this.#checking = true;
    // A mended file that changes no value is announced only as the end of its notice.
    const stops = [bus.on('settings.updated', sync), settings.onNoticeChange(sync)];
    return () => {
      for (const stop of stops) stop();
    };
  }

  entries(): ConnectionEntries {
    return this.accounts.services.settings.get().providers ?? {};
  }

  has(id: string): boolean {
    return connectionEntry(this.entries(), id) !== undefined;
  }

  add(fields: Pick<Account, 'provider' | 'label' | 'baseUrl' | 'secretId'>): Account {
    const { provider, label, baseUrl, secretId } = fields;
    const { settings, secrets } = this.accounts.services;
    settings.fromDisk();
    const isTaken = (id: string) => this.has(id) || !!this.accounts.get(id);
    const id = freeEntryId(fields, isTaken, secrets.store.pc);
    const entry: JsonObject = dropUndefined({
      name: label,
      protocol: isMediaProvider(provider) ? undefined : protocolFor(provider),
      url: withoutEnd(baseUrl ?? defaultBaseUrl(provider) ?? '', /\//) || undefined,
      key: secretId && handleOfKey(secretId),
    });
    this.#write(id, entry);
    const account = this.accounts.get(id);
    if (!account) throw new OstrelError('internal', `The connection ${id} was not added.`);
    return account;
  }

  rename(id: string, name: string): void {
    this.#write(id, { name });
  }

  /** The sync holds removals back while the file has a fault; one that was asked for by name does not wait. */
  remove(id: string): void {
    this.#write(id, null);
    const account = this.accounts.get(id);
    if (account) forgetAccount(this.accounts, account);
  }

  sync(): void {
    const { kv, clock, settings } = this.accounts.services;
    const entries = this.entries();
    const text = JSON.stringify(entries);
    if (text === this.#synced) return;
    this.#synced = undefined;
    const owned = kv.get<string[]>('accounts', 'file-ids') ?? [];
    const ids = Object.keys(entries);
    for (const [id, entry] of Object.entries(entries)) {
      const connection = resolveConnection(id, entry);
      if (!('problem' in connection)) this.#take(id, connection);
    }
    // What seems gone from a file that was only partly applied may just be unreadable.
    const whole = !settings.notice();
    const absent = owned.filter((id) => !ids.includes(id));
    for (const gone of whole ? absent.flatMap((id) => this.accounts.get(id) ?? []) : []) {
      forgetAccount(this.accounts, gone);
    }
    const kept = whole ? ids : [...ids, ...absent];
    if (kept.join() !== owned.join()) kv.set('accounts', 'file-ids', kept, clock.now());
    if (whole) this.#synced = text;
  }

  #write(id: string, entry: JsonObject | null): void {
    this.accounts.services.settings.update({ providers: { [id]: entry } });
    this.sync();
  }

  #take(id: string, connection: Connection): void {
    const { accounts } = this;
    const before = accounts.get(id);
    if (before && sameConnection(before, connection)) {
      if (before.label !== connection.label) accounts.save({ ...before, label: connection.label });
      return;
    }
    const account = before ?? accounts.blank(connection.provider, { id });
    const cleared = {
      baseUrl: undefined,
      ownServer: undefined,
      secretId: undefined,
      limits: undefined,
      coolingUntil: undefined,
      hold: undefined,
    };
    accounts.save({ ...account, ...cleared, ...connection, state: account.enabled ? 'unknown' : 'disabled' });
    if (account.enabled && this.#checking) accounts.startCheck(id);
  }
}
