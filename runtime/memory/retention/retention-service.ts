import { attempt } from '../../../common/attempt.ts';
import { dropUndefined, toJson } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asNumber, asObjects, asText } from '../../../common/json.ts';
import type { HistoryPurge } from '../../../common/methods/knowledge.ts';
import type { Method } from '../../../common/methods/methods.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Account } from '../../../common/records/account.ts';
import { stageOfRun } from '../../../common/records/run.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { retentionSettings } from '../../../common/settings/section-readers.ts';
import type { RetentionDays } from '../../../common/settings/settings.ts';
import { dayMs, secondMs } from '../../../common/time/durations.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import { samePath } from '../../../machine/files/path-keys.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { inTurns, type Turns } from '../../../machine/in-turns.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { callCompany } from '../../net/outgoing/call-company.ts';
import type { Services } from '../../services.ts';
import { giveBackSpace } from '../../storage/data-file/space/give-back-space.ts';
import { accountsDirs } from '../../storage/data-paths.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { RunItemStore } from '../../storage/runs/run-item-store.ts';
import { RunStore } from '../../turns/journal/run-store.ts';
import { versionsExpiredBefore } from '../knowledge/knowledge-rows.ts';
import { forgetDeletedWords } from './forget-deleted-words.ts';
import { renewIndexes } from './renew-indexes.ts';

const lastPass = { namespace: 'privacy', key: 'purged' };
const versionsAtOnce = 100;
const leapMs = 7 * dayMs;
const engineName = 'claude';
const companyAnswerMs = 5 * secondMs;

/** Deletes old traces of runs and old versions of knowledge, once the person has said how long to keep them. */
export class RetentionService {
  readonly #history: ProviderHistoryPurge;
  #unsubscribe: (() => void)[] = [];
  readonly #passes = new SerialQueue();
  #isPassing = false;

  constructor(private readonly services: Services) {
    this.#history = new ProviderHistoryPurge(services);
  }

  start(): void {
    if (this.#unsubscribe.length > 0) return;
    const { bus, log } = this.services;
    let seen = toJson(this.#retention());
    this.#unsubscribe = [
      bus.on('run.upserted', (run) => {
        if (run.endedAt === undefined || stageOfRun(run) === 'goes on') return;
        guarded(log, 'retention check failed', () => this.maybePass());
      }),
      bus.on('settings.updated', (settings) => {
        const current = toJson(retentionSettings(settings));
        if (current === seen) return;
        seen = current;
        this.run();
      }),
      forgetDeletedWords(this.services),
    ];
    renewIndexes(this.services);
  }

  stop(): void {
    for (const unsubscribe of this.#unsubscribe.splice(0)) unsubscribe();
  }

  /** Deletes all that is due, in pieces that let others in, and gives its space back to the disk. */
  async applyRetention(): Promise<{ traces: number; versions: number; at: number }> {
    const { db, kv, clock, log } = this.services;
    const { traceDays, historyDays, ...rest } = this.#retention();
    rest satisfies NothingElse;
    const at = clock.now();
    const traces = traceDays > 0 ? await inTurns(this.#deleteTraces(at - traceDays * dayMs)) : 0;
    const versions = historyDays > 0 && db.isOpen ? await inTurns(this.#deleteVersions(at - historyDays * dayMs)) : 0;
    await giveBackSpace(db);
    // Last: what a kill cuts off is due again.
    if (db.isOpen) kv.set(lastPass.namespace, lastPass.key, at, at);
    if (traces + versions > 0) log.info('retention pass', { traces, versions });
    return { traces, versions, at };
  }

  *#deleteTraces(cutoff: number): Turns<number> {
    const { db, files } = this.services;
    const store = new RunItemStore(db);
    const deleteSome = (runIds: string[]) => {
      const items = store.deleteSome(runIds);
      const outputs = items.flatMap(({ outputBlob }) => outputBlob ?? []);
      if (outputs.length > 0) files.reclaim(outputs);
      return items.length;
    };
    let count = 0;
    for (const runIds of store.runsEndedBefore(cutoff)) {
      for (let deleted = -1; deleted !== 0 && runIds.length > 0; count += deleted) {
        deleted = db.tx(() => deleteSome(runIds));
        yield;
        if (!db.isOpen) return count;
      }
      yield;
      if (!db.isOpen) return count;
    }
    return count;
  }

  *#deleteVersions(cutoff: number): Turns<number> {
    const { db, knowledge } = this.services;
    for (let count = 0; ; ) {
      const deleted = knowledge.purgeVersions(versionsExpiredBefore(db, cutoff, versionsAtOnce)).length;
      if (deleted === 0) return count;
      count += deleted;
      yield;
      if (!db.isOpen) return count;
    }
  }

  maybePass(): void {
    if (this.#isPassing) return;
    const { kv, clock } = this.services;
    const [last, now] = [asNumber(kv.get(lastPass.namespace, lastPass.key)), clock.now()];
    if (!retentionDue(this.#retention(), last, now)) return;
    // After a leap the clock may be wrong, and what is deleted is gone: it is believed once it has gone on for a day.
    if (last !== undefined && now - last > leapMs) kv.set(lastPass.namespace, lastPass.key, now, now);
    else this.run();
  }

  /** A pass that is asked for during another one follows it, with the settings of then. */
  run(): void {
    this.#isPassing = true;
    const pass = () => guardedAsync(this.services.log, 'retention pass failed', () => this.applyRetention());
    void this.#passes.run(pass).then(() => (this.#isPassing = false));
  }

  purgeProviderHistory(accountId: string): Promise<HistoryPurge> {
    return this.#history.purgeClaude(accountId);
  }

  #retention(): RetentionDays {
    return retentionSettings(attempt(() => this.services.settings.get()));
  }
}

/** A last pass in the future means that the clock went back. */
function retentionDue(days: RetentionDays, last: number | undefined, now: number): boolean {
  return Object.values(days).some((after) => after > 0) && (last === undefined || now - last >= dayMs || last > now);
}

/** Deletes the sessions that Claude Code has stored for an account. The person's own login is never touched. */
class ProviderHistoryPurge {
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
    await this.refuseWorkElsewhere(account);
    if (this.running(accountId)) {
      throw new OstrelError('conflict', 'A turn of this account is running. Try again when it has finished.');
    }
    // They go first, so that no turn resumes a session that is being deleted.
    const renewed = new EngineSessionStore(db).deleteOfAccount(accountId, engineName);
    const { purged, message } = await engine.purgeHistories(account);
    log.info('claude histories purged', { accountId, purged, renewed });
    return dropUndefined({ accountId, label: account.label, purged, renewed, message });
  }

  /** Other companies on this PC may share the sign-in, and so the folder with its histories. */
  async refuseWorkElsewhere({ home = '', label }: Account): Promise<void> {
    const others = listCompanies(this.services.host.app).filter(({ current }) => !current);
    for (const company of others.filter(({ folder }) => runningCompany(folder))) {
      if (await worksIn(company.folder, home)) {
        const message = `${company.label}, another company on this PC, has ${label} too and may be at work with it. Try again when its agents have finished.`;
        throw new OstrelError('conflict', message);
      }
    }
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

/** Whether a company that has this sign-in runs turns on Claude Code, or may: one that is too busy to answer counts as well. */
async function worksIn(folder: string, home: string): Promise<boolean> {
  const ask = async (method: Method) =>
    asObjects(await callCompany(folder, method, {}, { timeoutMs: companyAnswerMs }));
  try {
    const shares = (await ask('accounts.list')).some((account) => samePath(asText(account.home), home));
    return shares && (await ask('agents.activity')).some(({ engine, deviceId }) => engine === engineName && !deviceId);
  } catch (error) {
    return !(error instanceof OstrelError && error.details?.reachable === false);
  }
}
