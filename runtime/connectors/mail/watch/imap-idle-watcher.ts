import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { deferred } from '../../../../common/deferred.ts';
import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import type { UntaggedResponse } from '../imap/classify-response.ts';
import { ImapConnection } from '../imap/imap-connection.ts';
import { imapLogin } from '../imap/login-guard.ts';
import { listOf } from '../imap/response-values.ts';
import type { MailSockets } from '../mail-server.ts';
import type { MailMark, MailTarget, NewestMail, UndeliveredLetter } from '../mail-target.ts';
import { codeNumber } from '../mailbox/mail-id.ts';
import { arrivedAfter, findNewMail, type NewMail, newerOf, newestMail } from './find-new-mail.ts';

/** A mailbox with less than this share of its room, and with less than so many bytes, is as good as full. */
const leastShare = 0.05;
const leastBytes = 100 * mebibyte;

/** For tests: real mail servers want the usual pace. */
export interface WatchPace {
  backoffMinMs?: number;
  backoffMaxMs?: number;
  /** Servers and routers drop a connection that says nothing for half an hour. */
  reidleMs?: number;
}

interface WatcherOptions extends WatchPace {
  sockets?: MailSockets;
  timeoutMs?: number;
  /** The letter behind a mail server's report, where it came from here and did not arrive. */
  undelivered?(report: string): Promise<UndeliveredLetter | undefined>;
}

/** "unsupported" is final: the server cannot tell of new mail. */
type WatcherState = 'starting' | 'idle' | 'waiting' | 'unsupported' | 'closed';

/** Waits for new mail in the inbox, on a connection of its own, and reports each mail once, also across restarts. */
export class ImapIdleWatcher {
  state: WatcherState = 'starting';
  #client?: ImapConnection;
  /** How many messages the inbox holds, as the server last said. */
  #exists = 0;
  /** How many arrived since the last report. */
  #grown = 0;
  /** The UIDVALIDITY of this connection. */
  #validity?: number;
  #seen?: MailMark;
  /** The UIDs below the mark that are to be reported all the same, after the server began to count anew. */
  #unreported: number[] = [];
  #tries = 0;
  #retry?: unknown;
  #wake = () => {};

  constructor(
    private readonly target: MailTarget,
    private readonly options: WatcherOptions = {},
  ) {}

  get closed(): boolean {
    return this.state === 'closed';
  }

  start(): void {
    void this.#cycle();
  }

  close(): void {
    this.state = 'closed';
    unrefTimers.clear(this.#retry);
    this.#wake();
    this.#client?.destroy();
  }

  /** One connection, and the wait before the next. */
  async #cycle(): Promise<void> {
    if (this.closed) return;
    const refusal = await this.#session().catch((error) => (error instanceof ReconnectNeeded ? error : undefined));
    this.#client?.destroy();
    this.#client = undefined;
    if (this.closed || this.state === 'unsupported') return;
    this.state = 'waiting';
    this.#tries++;
    const { backoffMinMs: first = backoffTable.work.first, backoffMaxMs: greatest = backoffTable.work.greatest } =
      this.options;
    const delay = refusal ? greatest : backoffDelay(this.#tries, { first, greatest });
    this.#retry = unrefTimers.set(() => void this.#cycle(), delay);
    // Last: it may end the watch.
    if (refusal) this.target.onRefused?.(refusal);
    else if (this.#tries > 1) this.target.onLost?.();
  }

  async #session(): Promise<void> {
    const { sockets, timeoutMs, reidleMs = 25 * minuteMs } = this.options;
    const client = await ImapConnection.open(this.target.imap, {
      sockets,
      timeoutMs,
      onUntagged: (response) => this.#hear(response),
      onClose: () => this.#wake(),
    });
    this.#client = client;
    if (this.closed) return;
    await imapLogin(client, this.target);
    await checkRoom(client, this.target).catch(() => {});
    if (!client.has('IDLE')) {
      this.state = 'unsupported';
      await client.logout();
      return;
    }
    await this.#openInbox(client);
    this.#tries = 0;
    while (!this.closed && client.isOpen) {
      const idle = await client.idle();
      const woken = deferred<void>();
      this.#wake = woken.resolve;
      if (this.closed) return;
      this.state = 'idle';
      const timer = unrefTimers.set(woken.resolve, reidleMs);
      if (this.#grown > 0) woken.resolve();
      const isEnded = await Promise.race([woken.promise.then(() => false), idle.ended.then(() => true)]);
      unrefTimers.clear(timer);
      // A server that ends each wait at once would be asked again without a pause.
      if (this.closed || !client.isOpen || (isEnded && this.#grown === 0)) break;
      if (!isEnded) await idle.stop();
      if (this.#grown > 0) await this.#report(client);
      await checkRoom(client, this.target).catch(() => {});
    }
    if (!this.closed) throw new Error('dropped');
  }

  /** Counts the mail that came while nobody watched. What was there before the first watch is never reported. */
  async #openInbox(client: ImapConnection): Promise<void> {
    this.#exists = 0;
    const opened = await client.command(['EXAMINE INBOX']);
    const held = opened.untagged.findLast(({ type }) => type === 'EXISTS')?.num ?? 0;
    this.#validity = codeNumber(opened, 'UIDVALIDITY');
    const next = codeNumber(opened, 'UIDNEXT');
    const mark = await this.#markIn(client, held, next);
    const missed = mark && next ? Math.max(0, next - mark.next) : 0;
    this.#grown = missed + this.#unreported.length + Math.max(0, this.#exists - held);
  }

  /** The first watch begins with what comes next. When the server counts anew, the mark moves to its new numbers. */
  async #markIn(client: ImapConnection, held: number, next: number | undefined): Promise<MailMark | undefined> {
    const mark = this.#seen ?? storedMark(this.target);
    const validity = this.#validity;
    if (!validity || mark?.validity === validity) return this.#mark();
    if (!next) return undefined;
    let { newest } = mark ?? {};
    this.#unreported = [];
    try {
      if (newest) this.#unreported = await arrivedAfter(client, newest);
      newest ??= await newestMail(client, held);
    } catch (error) {
      if (!client.isOpen) throw error;
    }
    const moved = { validity, next, newest };
    // Stored with their report, or a crash before it would lose them.
    if (this.#unreported.length > 0) this.#seen = moved;
    else this.#setMark(moved);
    return moved;
  }

  #hear({ type, num = 0 }: UntaggedResponse): void {
    if (type === 'EXPUNGE') this.#exists = Math.max(0, this.#exists - 1);
    if (type !== 'EXISTS') return;
    this.#grown += Math.max(0, num - this.#exists);
    this.#exists = num;
    if (this.#grown > 0) this.#wake();
  }

  async #report(client: ImapConnection): Promise<void> {
    const grown = this.#grown;
    this.#grown = 0;
    const found = await findNewMail(client, {
      grown,
      exists: this.#exists,
      validity: this.#validity,
      mark: this.#mark(),
      unreported: this.#unreported,
      own: this.target.address,
    }).catch((error): NewMail => {
      if (!client.isOpen) throw error;
      // Better a wake without details than mail that nobody hears of.
      return { info: { count: Math.max(1, grown) } };
    });
    if (!found) return;
    const { newest: before } = this.#mark() ?? {};
    const { info, next, newest, reports = [] } = found;
    const isNamed = info.messageIds?.length === info.count;
    const undelivered = await this.#undeliveredIn(reports);
    if (this.closed) return;
    const news = { ...info, ...(undelivered.length > 0 && { undelivered }) };
    if (info.count > 0 || news.undelivered)
      this.target.onNewMail?.(isNamed || !before?.at ? news : { ...news, since: before.at });
    // Right behind the notice: whatever ends the process in between has the same mail reported twice.
    this.#unreported = [];
    if (next && this.#validity) {
      this.#setMark({ validity: this.#validity, next, newest: newerOf(before, newest) });
    }
  }

  async #undeliveredIn(reports: readonly string[]): Promise<UndeliveredLetter[]> {
    const letters: UndeliveredLetter[] = [];
    for (const report of reports) {
      const letter = await this.options.undelivered?.(report).catch(() => undefined);
      if (letter) letters.push(letter);
    }
    return letters;
  }

  /** Only while the inbox still counts as it did. */
  #mark(): MailMark | undefined {
    const mark = this.#seen ?? storedMark(this.target);
    return mark?.validity === this.#validity ? mark : undefined;
  }

  #setMark(mark: MailMark): void {
    this.#seen = mark;
    try {
      this.target.mark?.set(mark);
    } catch {
      // It still holds for as long as the process runs.
    }
  }
}

function storedMark({ mark }: MailTarget): MailMark | undefined {
  try {
    const stored = mark?.get();
    if (!isPlainObject(stored)) return undefined;
    const [validity, next] = [Number(stored.validity), Number(stored.next)];
    return [validity, next].every((value) => Number.isInteger(value) && value > 0)
      ? { validity, next, newest: storedNewest(stored) }
      : undefined;
  } catch {
    return undefined;
  }
}

function storedNewest({ newest, at }: JsonObject): NewestMail | undefined {
  // Earlier versions kept the time alone.
  if (typeof at === 'number') return { at, letters: [] };
  if (!isPlainObject(newest) || typeof newest.at !== 'number') return undefined;
  return { at: newest.at, letters: Array.isArray(newest.letters) ? newest.letters.map(String) : [] };
}

/** Asks the server, if it tells, whether the mailbox has room for more letters, and keeps the answer for the person. */
async function checkRoom(client: ImapConnection, { full }: MailTarget): Promise<void> {
  if (!full || !client.has('QUOTA')) return;
  const wasFull = full.get() !== undefined;
  const { untagged } = await client.command(['GETQUOTAROOT INBOX']);
  const limits = untagged.filter(({ type }) => type === 'QUOTA').flatMap(({ values }) => limitsIn(listOf(values[1])));
  const used = limits.flatMap(({ bytes, used, limit }) => {
    const least = Math.min(limit * leastShare, leastBytes / bytes);
    // Else each letter that comes or goes could end it and begin it anew.
    const isFull = limit - used < (wasFull ? 2 * least : least);
    return isFull ? Math.floor((100 * used) / limit) : [];
  });
  const most = Math.max(...used);
  full.set(used.length === 0 ? undefined : most < 100 ? `The mailbox is ${most} % full.` : 'The mailbox is full.');
}

/** The server counts kilobytes, and letters. */
function limitsIn(list: readonly unknown[]) {
  return ['STORAGE', 'MESSAGE'].flatMap((name) => {
    const at = list.findIndex((value) => String(value).toUpperCase() === name);
    const [used, limit] = [Number(list[at + 1]), Number(list[at + 2])];
    return at >= 0 && limit > 0 && used >= 0 ? { bytes: name === 'STORAGE' ? 1024 : 1, used, limit } : [];
  });
}
