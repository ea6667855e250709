import { attempt } from '../../../common/attempt.ts';
import { toJson } from '../../../common/columns.ts';
import { asNumber } from '../../../common/json.ts';
import type { HistoryPurge } from '../../../common/methods/notes.ts';
import { retentionSettings } from '../../../common/settings/day-settings.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { RunItemStore } from '../../storage/runs/run-item-store.ts';
import { versionsExpiredBefore } from '../knowledge/knowledge-rows.ts';
import { forgetDeletedWords } from './forget-deleted-words.ts';
import { ProviderHistoryPurge } from './provider-history-purge.ts';

const state = { namespace: 'privacy', key: 'purged' };
/** What is more than this waits for a later pass. */
const maxPerPass = 2000;
const leapMs = 7 * dayMs;

type Retention = ReturnType<typeof retentionSettings>;

/** Deletes old traces of runs and old versions of knowledge, once the person has said how long to keep them. */
export class RetentionService {
  readonly #history: ProviderHistoryPurge;
  #unsubscribe: (() => void)[] = [];

  constructor(private readonly services: Services) {
    this.#history = new ProviderHistoryPurge(services);
  }

  start(): void {
    if (this.#unsubscribe.length > 0) return;
    const { bus, log } = this.services;
    let seen = toJson(this.#retention());
    this.#unsubscribe = [
      bus.on('run.upserted', ({ endedAt, status }) => {
        if (endedAt === undefined || status === 'running' || status === 'queued') return;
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
  }

  stop(): void {
    for (const unsubscribe of this.#unsubscribe.splice(0)) unsubscribe();
  }

  applyRetention(): { traces: number; versions: number; at: number } {
    const { db, kv, clock, log, knowledge, files } = this.services;
    const { traceDays, historyDays } = this.#retention();
    const at = clock.now();
    const items = traceDays > 0 ? new RunItemStore(db).deleteOfRunsEndedBefore(at - traceDays * dayMs, maxPerPass) : [];
    for (const { outputBlob } of items) if (outputBlob) files.reclaim([outputBlob]);
    const traces = items.length;
    const old = historyDays > 0 ? versionsExpiredBefore(db, at - historyDays * dayMs, maxPerPass) : [];
    const versions = knowledge.purgeVersions(old).length;
    kv.set(state.namespace, state.key, at, at);
    if (traces + versions > 0) log.info('retention pass', { traces, versions });
    return { traces, versions, at };
  }

  maybePass(): void {
    const { kv, clock } = this.services;
    const [last, now] = [asNumber(kv.get(state.namespace, state.key)), clock.now()];
    if (!retentionDue(this.#retention(), last, now)) return;
    // After a leap the clock may be wrong, and what is deleted is gone: it is believed once it has gone on for a day.
    if (last !== undefined && now - last > leapMs) kv.set(state.namespace, state.key, now, now);
    else this.run();
  }

  run(): void {
    guarded(this.services.log, 'retention pass failed', () => this.applyRetention());
  }

  purgeProviderHistory(accountId: string): Promise<HistoryPurge> {
    return this.#history.purgeClaude(accountId);
  }

  #retention(): Retention {
    return retentionSettings(attempt(() => this.services.settings.get()));
  }
}

export function startDataLifecycle({ retention }: Services): Pick<RetentionService, 'stop'> {
  retention.start();
  return retention;
}

/** A last pass in the future means that the clock went back. */
function retentionDue({ traceDays, historyDays }: Retention, last: number | undefined, now: number): boolean {
  return traceDays + historyDays > 0 && (last === undefined || now - last >= dayMs || last > now);
}
