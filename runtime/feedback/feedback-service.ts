import { release } from 'node:os';
import { dropUndefined } from '../../common/columns.ts';
import type { FeedbackStatus, ReceiverSetup, ReportContext } from '../../common/methods/feedback.ts';
import { SerialQueue } from '../../common/serial-queue.ts';
import { secondMs } from '../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import { recentWarnings } from '../../machine/log/recent-warnings.ts';
import { readReceiver, receiverPath } from '../outside/receiver.ts';
import type { Services } from '../services.ts';
import { companyLabel } from './company-label.ts';
import { FeedbackInbox } from './inbox/feedback-inbox.ts';
import { type SetupRequest, setupFeedbackReceiver } from './inbox/setup-feedback-receiver.ts';
import { redactForMaker } from './redact-for-maker.ts';
import { FeedbackOutbox } from './sending/feedback-outbox.ts';
import { RecentReports } from './tool/recent-reports.ts';

const firstFetchMs = 15 * secondMs;

/** Reports to the maker: those that leave this PC, and on the maker's own PCs those that arrive. */
export class FeedbackService {
  readonly outbox: FeedbackOutbox;
  readonly inbox: FeedbackInbox;
  readonly recent: RecentReports;
  /** Two at once could store one key and publish the other. */
  readonly #setups = new SerialQueue();

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.outbox = new FeedbackOutbox(services, timers);
    this.inbox = new FeedbackInbox(services);
    this.recent = new RecentReports(services.clock);
  }

  /** Gives the function that stops it. */
  start(): () => void {
    const { log, host } = this.services;
    const receiver = readReceiver(this.services);
    if (receiver) {
      this.outbox.start();
      log.info('feedback sending set up', { project: receiver.project });
    } else {
      // A release was meant to have one. Warnings stand in the status file, for the person and the agents to mend.
      const level = host.app.packaged ? 'warn' : 'info';
      log[level]('feedback sending not set up: this build sends no feedback', { path: receiverPath(this.services) });
    }
    const timer = this.timers.set(() => {
      if (this.inbox.receiving()) void guardedAsync(log, 'feedback inbox fetch failed', () => this.inbox.fetch());
    }, firstFetchMs);
    return () => {
      this.timers.clear(timer);
      this.outbox.stop();
    };
  }

  status(): FeedbackStatus {
    return { sending: readReceiver(this.services) !== undefined, receiving: this.inbox.receiving() };
  }

  /** For a report that a page sends by itself. */
  context(text: string): ReportContext {
    const details = technicalDetails(this.services);
    return dropUndefined({
      text: redactForMaker(this.services, text),
      company: companyLabel(this.services),
      diagnostics: details && redactForMaker(this.services, details),
    });
  }

  setup(request: SetupRequest): Promise<ReceiverSetup> {
    return this.#setups.run(() => setupFeedbackReceiver(this.services, request));
  }
}

/** For the maker, when the person has them added. Without the warnings' fields, which may name people and files. */
function technicalDetails({ settings }: Pick<Services, 'settings'>): string | undefined {
  if (!settings.get().feedback.includeDiagnostics) return undefined;
  const system = `${process.platform} ${process.arch} (${release()}), Node.js ${process.version}`;
  const warnings = recentWarnings
    .list()
    .map(({ at, level, message }) => `${new Date(at).toISOString()} ${level} ${message}`);
  return [system, ...warnings].join('\n');
}
