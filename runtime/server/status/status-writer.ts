import { join } from 'node:path';
import type { RelayState } from '../../../common/devices/relay-state.ts';
import { cutText, oneLine } from '../../../common/text/cut-text.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { bootFileName } from '../../../machine/companies/boot-record.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import { type RecentWarning, type RecentWarnings, recentWarnings } from '../../../machine/log/recent-warnings.ts';
import type { Services } from '../../services.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { freeDiskBytes } from '../../storage/free-disk-bytes.ts';
import type { Finding, StatusEntry } from '../../storage/status-entry.ts';
import { openFileProblems } from '../../storage/text-files/open-file-problems.ts';
import { textIn } from '../rpc/events/topics.ts';
import { fileFindings, numberFindings, settingsFindings } from './findings/data-findings.ts';
import { engineFindings } from './findings/engine-findings.ts';
import { appFindings, bridgeFindings, meetingFindings, phoneFindings } from './findings/link-findings.ts';
import { diskFindings, memoryFindings, sandboxFindings, startFindings, voiceFindings } from './findings/pc-findings.ts';
import { checkInFindings, retryFindings } from './findings/work-findings.ts';
import { type DiskProbe, gatherFacts, type StatusFacts } from './status-facts.ts';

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

const legend =
  'Written by the app and kept current; an edit here is overwritten. Each line starts with: ok (runs), fallback (runs on a stand-in), waits (goes on by itself) or needs you (a person or an agent has to act). Diagnosis and repair: skill system-doctor.';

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

export function statusEntries(facts: StatusFacts): StatusEntry[] {
  return [
    ...entriesOf('Start', facts.boot, startFindings),
    ...entriesOf('Engines & accounts', facts.engines, engineFindings),
    ...entriesOf('Memory', facts.memory, memoryFindings),
    ...entriesOf('Work waiting to retry', facts.retries, retryFindings),
    ...(facts.devices ?? []),
    ...(facts.sync ? [facts.sync] : []),
    ...entriesOf('Meeting server', facts.meeting, meetingFindings),
    ...entriesOf('Phones', facts.phones, phoneFindings),
    ...entriesOf('Connectors', facts.apps, appFindings),
    ...entriesOf('Chat bridges', facts.bridges, bridgeFindings),
    ...entriesOf('Voice', facts.voice, voiceFindings),
    ...entriesOf('Settings', facts.settings, settingsFindings),
    ...entriesOf('Open files', facts.files, fileFindings),
    ...entriesOf('Numbers', facts.numbers, numberFindings),
    ...entriesOf('Browser sandbox', facts.sandbox, sandboxFindings),
    ...entriesOf('Disk', facts.disk, diskFindings),
    ...entriesOf('Check-ins', facts.checkIns, checkInFindings),
  ];
}

export function statusFileText(entries: StatusEntry[], problems: RecentWarning[]): string {
  const parts = entries.map(entryLine).join('\n') || 'No part could be read yet.';
  const order = problems.length > 0 ? ' (UTC, newest last; the whole log is logs/runtime.log)' : '';
  const recent = problems.map(problemLine).join('\n') || 'none since this start';
  return `# System status\n\n${legend}\n\n${parts}\n\n## Recent problems${order}\n\n${recent}\n`;
}

/** For every agent's prompt: the first thing that is wrong, and where the rest stands. */
export function statusSummary(entries: StatusEntry[], file: string): string {
  if (entries.length === 0) return '';
  // What goes on by itself comes and goes by the minute, and would stand before what somebody must do.
  const [first, ...others] = entries.filter(({ word }) => word !== 'ok' && word !== 'waits');
  if (!first) return `System: all parts ok (details: ${file})`;
  const more = others.length > 0 ? `+${others.length} more; ` : '';
  return `System: ${cutText(entryLine(first), 160)} (${more}details: ${file})`;
}

function entryLine({ word, part, reason }: StatusEntry): string {
  return `${word} – ${part}: ${reason}`;
}

function problemLine({ at, level, message, fields = {} }: RecentWarning): string {
  const time = new Date(at).toISOString().slice(0, 19).replace('T', ' ');
  const pairs = Object.entries(fields).map(([key, value]) => `${key}=${value}`);
  return `- ${time} ${level}: ${message}${pairs.length > 0 ? ` (${pairs.join(', ')})` : ''}`;
}

function changesStatus(event: string, data: unknown): boolean {
  return event === 'run.upserted'
    ? ['failed', 'interrupted'].includes(textIn(data, 'status'))
    : statusEvents.has(event);
}

/** Reasons quote outside errors, and a line break in one would pass for an entry of its own. */
function entriesOf<Fact>(part: string, fact: Fact | undefined, findings: (fact: Fact) => Finding[]): StatusEntry[] {
  return fact === undefined ? [] : findings(fact).map(([word, reason]) => ({ word, part, reason: oneLine(reason) }));
}
