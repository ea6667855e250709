import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText } from '../../../common/errors.ts';
import { reportLifeMs } from '../../../common/feedback/feedback-report.ts';
import type { Receiver } from '../../../common/feedback/receiver.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeBytesAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { readReceiver } from '../receiver.ts';
import { feedbackAllowed } from './feedback-allowed.ts';
import { isRetryableSend, postFeedbackDocument } from './post-feedback-document.ts';

const maxWaiting = 20;

interface WaitingReport {
  at: number;
  id: string;
  path: string;
}

/** Sealed reports on their way to the maker. One that cannot go now waits in a folder, also across restarts. */
export class FeedbackOutbox {
  readonly #folder: string;
  readonly #passes = new SharedWork<void>();
  #tries = 0;
  #timer?: unknown;
  #stopped = false;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#folder = join(services.paths.data, 'feedback-outbox');
  }

  start(): void {
    if (this.waiting().length > 0) this.#arm();
  }

  stop(): void {
    this.#stopped = true;
    this.timers.clear(this.#timer);
  }

  /** Oldest first. */
  waiting(): WaitingReport[] {
    const names = attempt(() => readdirSync(this.#folder)) ?? [];
    return names
      .flatMap((name) => {
        const [, at, id = ''] = /^(\d+)_([\w-]{1,64})\.bin$/.exec(name) ?? [];
        return at === undefined ? [] : { at: Number(at), id, path: join(this.#folder, name) };
      })
      .sort((a, b) => a.at - b.at);
  }

  /** A report is kept before it is sent, so that not even a crash loses it. Fails when it can never go. */
  async send(receiver: Receiver, id: string, sealed: Uint8Array): Promise<'sent' | 'queued'> {
    const kept = guarded(this.services.log, 'feedback not kept for later', () => this.#keep(id, sealed));
    try {
      await postFeedbackDocument(this.services, receiver, id, sealed);
    } catch (error) {
      if (kept && isRetryableSend(error)) {
        this.#arm();
        return 'queued';
      }
      if (kept) remove(kept);
      throw error;
    }
    if (kept) remove(kept);
    return 'sent';
  }

  /** Tries every waiting report once, up to the first that still cannot go. */
  flush(): Promise<void> {
    return this.#passes.run('', () =>
      guardedAsync(this.services.log, 'waiting feedback not sent', () => this.#sendWaiting()),
    );
  }

  async #sendWaiting(): Promise<void> {
    const { clock, log } = this.services;
    const receiver = readReceiver(this.services);
    if (!receiver) return;
    const seen = new Set<string>();
    // Looked up anew each time: a report that came during this pass has no other one to go with.
    const next = () => this.waiting().find(({ path }) => !seen.has(path));
    for (let report = next(); report; report = next()) {
      const { at, id, path } = report;
      seen.add(path);
      const allowed = feedbackAllowed(this.services);
      if (allowed === undefined) return this.#arm();
      const sealed = attempt(() => readFileSync(path));
      // Its first sending, still under way when this pass began, got through.
      if (!sealed) continue;
      if (!allowed || clock.now() - at > reportLifeMs) {
        remove(path);
        continue;
      }
      try {
        await postFeedbackDocument(this.services, receiver, id, sealed);
        this.#tries = 0;
        log.info('waiting feedback sent', { id });
      } catch (error) {
        if (isRetryableSend(error)) return this.#arm();
        log.warn('waiting feedback refused', { id, error: errorText(error) });
      }
      remove(path);
    }
    this.#tries = 0;
  }

  #keep(id: string, sealed: Uint8Array): string {
    const path = join(this.#folder, `${this.services.clock.now()}_${id}.bin`);
    writeBytesAtomic(path, sealed);
    for (const old of this.waiting().slice(0, -maxWaiting)) remove(old.path);
    return path;
  }

  #arm(): void {
    if (this.#timer || this.#stopped) return;
    this.#tries += 1;
    this.#timer = this.timers.set(
      () => {
        this.#timer = undefined;
        void this.flush();
      },
      backoffDelay(this.#tries, backoffTable.send),
    );
  }
}

/** What stays by a failure is sent again, which the store takes for the same report. */
function remove(path: string): void {
  attempt(() => rmSync(path, { force: true }));
}
