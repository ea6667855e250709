import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { documentsBase, type Receiver } from '../../common/feedback/receiver.ts';
import { dayMs } from '../../common/time/durations.ts';
import { readFileSync } from '../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import { postJson } from '../net/outgoing/cloud-request.ts';
import { readReceiver } from '../outside/receiver.ts';
import type { Services } from '../services.ts';

const platformWords: Partial<Record<NodeJS.Platform, string>> = { win32: 'windows', darwin: 'mac', linux: 'linux' };

interface CountedUse {
  /** "2026-03-02T09": the last hour that was counted. */
  hour: string;
  /** The days before it, newest first. */
  days: string[];
}

/**
 * Tells the maker, once an hour and without a name, that one more install is in use. On which days that was stays in a
 * file of this PC.
 */
export class UsageCounter {
  #tried?: string;

  constructor(
    private readonly services: Services,
    private readonly platform = process.platform,
  ) {}

  /** Marks the current hour as one in which the app was used. Never fails. */
  touch(): void {
    this.count().catch(() => {});
  }

  async count(): Promise<void> {
    const hour = new Date(this.services.clock.now()).toISOString().slice(0, 13);
    if (hour === this.#tried) return;
    const { host, settings } = this.services;
    const word = platformWords[this.platform];
    const receiver = settings.get().usage?.count === false ? undefined : readReceiver(this.services);
    // What a developer tries out is not counted as use.
    if (!word || !receiver || !(host.app.packaged || receiver.endpoint)) return;
    this.#tried = hour;
    const last = this.#read();
    // Another company of this PC was quicker.
    if (last?.hour === hour) return;
    const today = hour.slice(0, 10);
    const days = usedDays(last, today);
    const isFirstToday = last?.hour.slice(0, 10) !== today;
    const fields = isFirstToday ? ['n', 'dev', `d${days.length + 1}`] : ['n'];
    const isCounted = await this.#send(receiver, `${today}-${word}-${hour.slice(11)}`, fields);
    if (isCounted) writeFileAtomic(this.#file, [hour, ...days].join(' '));
  }

  async #send(receiver: Receiver, id: string, fields: string[]): Promise<boolean> {
    const base = documentsBase(receiver, this.services.outside.addresses.documentStore);
    const document = `projects/${receiver.project}/databases/(default)/documents/use/${id}`;
    const fieldTransforms = fields.map((fieldPath) => ({ fieldPath, increment: { integerValue: '1' } }));
    const { status } = await postJson(
      `${base}:commit?key=${encodeURIComponent(receiver.apiKey)}`,
      JSON.stringify({ writes: [{ transform: { document, fieldTransforms } }] }),
    );
    return status === 200;
  }

  get #file(): string {
    const { host, paths } = this.services;
    return join(host.app.companies?.dir ?? paths.data, 'usage-count-hour.txt');
  }

  #read(): CountedUse | undefined {
    const text = attempt(() => readFileSync(this.#file, 'utf8')) ?? '';
    if (!/^\d{4}-\d\d-\d\dT\d\d(?: \d{4}-\d\d-\d\d)*$/.test(text)) return undefined;
    const [hour = '', ...days] = text.split(' ');
    return { hour, days };
  }
}

/** Of the six days before today, those on which the app was used, newest first. */
function usedDays(last: CountedUse | undefined, today: string): string[] {
  const known = last ? [last.hour.slice(0, 10), ...last.days] : [];
  const before = Array.from({ length: 6 }, (_, index) => Date.parse(today) - (index + 1) * dayMs);
  return before.map((time) => new Date(time).toISOString().slice(0, 10)).filter((day) => known.includes(day));
}
