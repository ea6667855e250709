import { reportLifeMs } from '../../../../common/feedback/feedback-report.ts';
import { asNumber, asObject } from '../../../../common/json.ts';
import { Outbox } from '../../data/storage/outbox.ts';
import type { OutboxDelivery, Outcome } from '../../data/storage/outbox-delivery.ts';
import { idbKv, type KeyValueStore } from '../../foundation/storage/idb-kv.ts';
import { forgetUnwritten, noteUnwritten, unwrittenValues } from '../../foundation/storage/write-ahead.ts';
import { type FeedbackDraft, isEmptyFeedback } from '../report/feedback-draft.ts';
import { isQueuedReport, type QueuedReport } from '../report/queued-report.ts';
import { draftWork, joinDraftWork, readStoredDraft } from '../report/stored-draft.ts';
import { FeedbackSendError } from './send-sealed-report.ts';

export type DeliveryOutcome = { kind: 'sent' | 'held' } | { kind: 'refused'; error: unknown };
type OutcomeHandler = (outcome: DeliveryOutcome, report: QueuedReport) => unknown;

const draftKey = 'feedback-draft';

/** The reports that wait in this browser, and what was last written in the form. */
export class ReportOutbox {
  readonly #waiting: Outbox<QueuedReport>;
  /** They stay until the form has room for them. */
  readonly #refused: Outbox<QueuedReport>;
  readonly #delivery: OutboxDelivery<QueuedReport>;
  /** Reports that are being sent. */
  readonly #busy = new Set<string>();
  /** The draft that was saved last. */
  #draft?: FeedbackDraft;
  #onOutcome: OutcomeHandler = () => {};

  constructor(
    private readonly send: (report: QueuedReport) => Promise<unknown>,
    store: KeyValueStore | null = idbKv,
  ) {
    const kind = {
      key: ({ clientId }: QueuedReport) => clientId,
      at: ({ at }: QueuedReport) => at,
      valid: isQueuedReport,
    };
    this.#waiting = new Outbox({ ...kind, prefix: 'feedback:' }, store);
    this.#refused = new Outbox({ ...kind, prefix: 'feedback-refused:' }, store);
    this.#delivery = this.#waiting.delivery((report) => this.#sendWaiting(report), {
      list: async () => (await this.pending()).filter(({ clientId }) => !this.#busy.has(clientId)),
      // The mailbox is reached without the runtime.
      connected: () => true,
    });
  }

  put(report: QueuedReport): Promise<void> {
    return this.#waiting.put(report);
  }

  /** Oldest first. */
  pending(): Promise<QueuedReport[]> {
    return withoutOld(this.#waiting);
  }

  async oldestRefused(): Promise<QueuedReport | undefined> {
    return (await withoutOld(this.#refused))[0];
  }

  dropRefused(id: string): Promise<void> {
    return this.#refused.remove(id);
  }

  /** Sends one report now, for somebody who waits for the outcome. A held one is tried again by itself. */
  async deliver(report: QueuedReport): Promise<DeliveryOutcome> {
    const outcome = await this.#attempt(report);
    if (outcome.kind === 'held') void this.#delivery.run();
    return outcome;
  }

  /** Sends what waits, now and from now on whenever there is a connection. */
  async start(onOutcome: OutcomeHandler): Promise<void> {
    this.#onOutcome = onOutcome;
    this.#delivery.start();
    await this.#delivery.run();
  }

  /** What was written and painted survives a reload from the moment of the call. */
  async saveDraft(draft: FeedbackDraft): Promise<void> {
    const record = { at: Date.now(), draft };
    this.#draft = draft;
    noteUnwritten(draftKey, { ...record, draft: draftWork(draft) });
    await this.#waiting.run(async (store) => {
      await (isEmptyFeedback(draft) ? store.remove(draftKey) : store.set(draftKey, record));
      if (this.#draft === draft) forgetUnwritten(draftKey);
    });
  }

  async loadDraft(): Promise<FeedbackDraft | undefined> {
    const stored = asObject(await this.#waiting.run((store) => store.get(draftKey)));
    const [unwritten] = unwrittenValues(draftKey).map(asObject);
    const draft = unwritten ? joinDraftWork(unwritten.draft, stored.draft) : stored.draft;
    return isOld(asNumber((unwritten ?? stored).at)) ? undefined : readStoredDraft(draft);
  }

  async #sendWaiting(report: QueuedReport): Promise<Outcome> {
    const outcome = await this.#attempt(report);
    if (outcome.kind === 'held') return 'waiting';
    await this.#onOutcome(outcome, report);
    return outcome.kind;
  }

  /** Two attempts at a time would tell of the same report twice. */
  async #attempt(report: QueuedReport): Promise<DeliveryOutcome> {
    const { clientId } = report;
    if (this.#busy.has(clientId)) return { kind: 'held' };
    this.#busy.add(clientId);
    try {
      await this.send(report);
      await this.#waiting.remove(clientId);
      return { kind: 'sent' };
    } catch (error) {
      if (error instanceof FeedbackSendError && !error.refused) return { kind: 'held' };
      await this.#refused.put(report);
      await this.#waiting.remove(clientId);
      return { kind: 'refused', error };
    } finally {
      this.#busy.delete(clientId);
    }
  }
}

async function withoutOld(outbox: Outbox<QueuedReport>): Promise<QueuedReport[]> {
  const reports = await outbox.list();
  const old = reports.filter(({ at }) => isOld(at));
  await Promise.all(old.map(({ clientId }) => outbox.remove(clientId)));
  return reports.filter((report) => !old.includes(report));
}

function isOld(at = 0): boolean {
  return Date.now() - at > reportLifeMs;
}
