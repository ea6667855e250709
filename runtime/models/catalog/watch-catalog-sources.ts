import { accountReady } from '../../../common/models/accounts/blocked.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import type { Services } from '../../services.ts';
import { keySecretId } from '../accounts/keys/key-secrets.ts';

interface CatalogChanges {
  /** The account has no listing, and it is not too soon to try for one. */
  lacksListing(accountId: string): boolean;
  list(accountId: string): void;
  /** Another key or server: what the one before refused says nothing. */
  replaced(accountId: string): void;
  forget(accountId: string): void;
  rebuild(): void;
}

/** `print` changes when the account may offer other models than before. */
function snapshotOf(account: Account) {
  const { provider, home, baseUrl, secretId, plan, deviceId, enabled } = account;
  return {
    print: JSON.stringify([provider, home, baseUrl, secretId, plan, deviceId]),
    ready: accountReady(account),
    enabled,
  };
}

/** Tells the catalog of the changes to accounts and settings that concern it; most, such as usage readings, do not. */
export function watchCatalogSources(
  { bus, accounts, settings, secrets }: Services,
  changes: CatalogChanges,
): () => void {
  const snapshots = new Map(accounts.list().map((account) => [account.id, snapshotOf(account)]));
  const namesIn = ({ providers, routing }: Settings) => JSON.stringify([providers, routing]);
  let names = namesIn(settings.get());

  // The last run may have ended before the catalog caught up with its accounts.
  for (const [id, { ready }] of snapshots) {
    if (ready && changes.lacksListing(id)) changes.list(id);
    else changes.rebuild();
  }

  const stops = [
    secrets.observe((changedId) => {
      for (const { id, secretId } of accounts.list()) {
        if (!secretId || keySecretId(secretId) !== changedId) continue;
        changes.replaced(id);
        changes.list(id);
      }
    }),
    bus.on('account.upserted', (account) => {
      const [before, now] = [snapshots.get(account.id), snapshotOf(account)];
      snapshots.set(account.id, now);
      if (before && before.print !== now.print) changes.replaced(account.id);
      const changed = before?.print !== now.print || before.ready !== now.ready || before.enabled !== now.enabled;
      if (now.ready && (changed || changes.lacksListing(account.id))) changes.list(account.id);
      else if (changed) changes.rebuild();
    }),
    bus.on('account.removed', ({ id }) => {
      snapshots.delete(id);
      changes.forget(id);
      changes.rebuild();
    }),
    bus.on('settings.updated', (updated) => {
      const before = names;
      names = namesIn(updated);
      if (names !== before) changes.rebuild();
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
