import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { HistoryPurge } from '../../../common/methods/knowledge.ts';
import type { Account } from '../../../common/records/account.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { accountsDirs } from '../../storage/data-paths.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { RunStore } from '../../turns/journal/run-store.ts';

const engineName = 'claude';

/** Deletes the sessions that Claude Code has stored for an account. The person's own login is never touched. */
export class ProviderHistoryPurge {
  constructor(private readonly services: Services) {}

  async purgeClaude(accountId: string): Promise<HistoryPurge> {
    const { db, engines, log } = this.services;
    const account =
      this.purgeable().find(({ id }) => id === accountId) ??
      throwBadRequest(
        'Only Claude Code accounts this app signed in itself (its own account folder on this PC) can be cleared here.',
      );
    const engine = attempt(() => engines.get(engineName));
    if (!engine?.purgeHistories) throw new OstrelError('unavailable', 'Claude Code cannot delete histories here.');
    if (this.running(accountId)) {
      throw new OstrelError('conflict', 'A turn of this account is running. Try again when it has finished.');
    }
    // They go first, so that no turn resumes a session that is being deleted.
    const renewed = new EngineSessionStore(db).deleteOfAccount(accountId, engineName);
    const { purged, message } = await engine.purgeHistories(account);
    log.info('claude histories purged', { accountId, purged, renewed });
    return dropUndefined({ accountId, label: account.label, purged, renewed, message });
  }

  purgeable(): Account[] {
    const { accounts, paths } = this.services;
    const isOwnHome = (home: string) =>
      accountsDirs(paths).some((root) => pathWithin(root, home) && !pathWithin(home, root));
    return (attempt(() => accounts.list()) ?? []).filter(
      ({ provider, detected, deviceId, home }) =>
        provider === engineName && !detected && !deviceId && home && isOwnHome(home),
    );
  }

  running(accountId: string): boolean {
    return new RunStore(this.services.db)
      .unfinished()
      .some((run) => run.status === 'running' && run.accountId === accountId);
  }
}
