import { join } from 'node:path';
import type { RelayState } from '../../../common/devices/relay-state.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import { type RecentWarnings, recentWarnings } from '../../../machine/log/recent-warnings.ts';
import type { Services } from '../../services.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { freeDiskBytes } from '../../storage/free-disk-bytes.ts';
import { openFileProblems } from '../../storage/text-files/open-file-problems.ts';
import { bootFileName } from '../boot/boot-record.ts';
import { textIn } from '../rpc/events/topics.ts';
import { statusEntries } from './status-entries.ts';
import { type DiskProbe, gatherFacts } from './status-facts.ts';
import { statusFileText, statusSummary } from './status-text.ts';

const writeDelayMs = 1500;
const maxFileBytes = 512 * 1024;
const notWritten = 'STATUS.md not written';

const statusEvents = new Set([
  'account.upserted',
  'account.removed',
  'device.upserted',
  'numbers.changed',
  'agent.upserted',
  'relay.updated',
  'pwa.updated',
  'bridge.upserted',
  'apps.changed',
  'update.state',
  'settings.updated',
  'voice.pull',
  'agent.activity',
]);

/** Keeps `STATUS.md`: a line for each part of the system, then the log's recent problems. Facts are read afresh. */
export class StatusWriter {
  readonly #file: string;
  #stops: (() => void)[] = [];
  #timer?: NodeJS.Timeout;
  #meeting?: RelayState;

  constructor(
    private readonly services: Services,
    private readonly warnings: RecentWarnings = recentWarnings,
  ) {
    this.#file = join(services.paths.data, dataEntries.status);
  }

  start(): void {
    this.stop();
    const { bus, settings, rootWatcher } = this.services;
    const later = () => this.later();
    this.#stops = [
      bus.on('relay.updated', (state) => (this.#meeting = state)),
      bus.onAny((event, data) => changesStatus(event, data) && later()),
      this.warnings.listen(({ message }) => message !== notWritten && later()),
      openFileProblems.listen(later),
      // Neither a mended settings file nor a start that has settled comes with an event or a warning.
      settings.onNoticeChange(later),
      rootWatcher.register(bootFileName, later),
    ];
    later();
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** Asks for a write; a burst of asks gives one. */
  later(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.write();
    }, writeDelayMs).unref();
  }

  text(): string {
    return statusFileText(this.#entries(freeDiskBytes), this.warnings.list());
  }

  /** The summary for an agent's prompt. */
  line(disk: DiskProbe = freeDiskBytes): string {
    return statusSummary(this.#entries(disk), this.#file);
  }

  /** Says whether it wrote: an unchanged text is not written again. */
  write(): boolean {
    return guarded(this.services.log, notWritten, () => this.#writeIfChanged()) ?? false;
  }

  #writeIfChanged(): boolean {
    const text = this.text();
    const current = readTextFile(this.#file, { maxBytes: maxFileBytes });
    if (current.kind === 'ok' && current.text === normalizeText(text)) return false;
    writeFileAtomic(this.#file, text, this.services.rootWatcher);
    return true;
  }

  #entries(disk: DiskProbe) {
    return statusEntries(gatherFacts(this.services, this.#meeting, disk));
  }
}

function changesStatus(event: string, data: unknown): boolean {
  return event === 'run.upserted'
    ? ['failed', 'interrupted'].includes(textIn(data, 'status'))
    : statusEvents.has(event);
}
