import type { Readable } from 'node:stream';
import { stripVTControlCharacters } from 'node:util';
import { dropUndefined } from '../../../../../common/columns.ts';
import type { SignInStart } from '../../../../../common/records/account.ts';
import { withoutEnd } from '../../../../../common/text/without-end.ts';
import { minuteMs, secondMs } from '../../../../../common/time/durations.ts';
import type { Timers } from '../../../../../common/time/timers.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import type { ProcessLease } from '../../../../../machine/processes/process-lease.ts';
import type { SignInJob } from './spawn-sign-in.ts';

const pageWaitMs = 4 * secondMs;

const signInHosts = [
  'auth.openai.com',
  'chat.openai.com',
  'platform.openai.com',
  'chatgpt.com',
  'claude.ai',
  'claude.com',
  'console.anthropic.com',
];
const maxStreamChars = 65_536;
const maxLineChars = 8192;

export const closedEarly = 'The sign-in closed before it finished.';

export function signInTimeoutText(minutes: number): string {
  return `Sign-in stopped after waiting ${minutes} minutes.`;
}

/** One running sign-in or sign-out of a CLI, with what it has printed. */
export class SignInRun {
  /** Why the system ended it: "cancelled", or the text for the person. */
  stopped?: string;
  #page: SignInPage = {};
  #timer: unknown;
  #over = false;
  readonly #printed: Promise<void>;

  constructor(
    readonly job: SignInJob,
    readonly lease: ProcessLease,
    private readonly timers: Timers,
  ) {
    const wantsCode = !!job.away && !job.paste;
    this.#printed = new Promise((resolve) => {
      const found = ({ url, code }: SignInPage) => {
        if (this.#over) return;
        this.#page = { url: this.#page.url ?? url, code: this.#page.code ?? code };
        if (this.#page.url && (this.#page.code || !wantsCode)) resolve();
      };
      for (const stream of [lease.child.stdout, lease.child.stderr]) {
        if (stream) watchSignInOutput(stream, wantsCode, found);
      }
      void lease.exited.then(() => {
        this.#over = true;
        this.#page = {};
        timers.clear(this.#timer);
        resolve();
      });
    });
    this.wait();
  }

  /** Starts a hidden sign-in's time anew. A window is the person's to close. */
  wait(): void {
    const { action, terminal, away } = this.job;
    if (action !== 'login' || terminal) return;
    const minutes = away ? 15 : 5;
    this.timers.clear(this.#timer);
    this.#timer = this.timers.set(() => void this.stop(signInTimeoutText(minutes)), minutes * minuteMs);
  }

  async started(): Promise<SignInStart> {
    if (!this.job.terminal) await this.within(pageWaitMs, this.#printed);
    const { url, code } = this.#page;
    return url ? dropUndefined({ started: true, url, code, paste: this.job.paste }) : { started: true };
  }

  stop(reason = 'cancelled'): Promise<void> {
    this.stopped ??= reason;
    return this.lease.release();
  }

  async within(ms: number, work: Promise<unknown>): Promise<void> {
    let timer: unknown;
    await Promise.race([work, new Promise<void>((resolve) => (timer = this.timers.set(resolve, ms)))]);
    this.timers.clear(timer);
  }
}

export interface SignInPage {
  url?: string;
  code?: string;
}

/** Reports the page's address and the one-time code as they appear. The stream is drained to its end. */
export function watchSignInOutput(stream: Readable, wantsCode: boolean, found: (page: SignInPage) => void): void {
  const page: SignInPage = {};
  let codeAnnounced = false;
  let rest = '';
  let read = 0;

  const examine = (line: string) => {
    page.url ??= signInUrlIn(line);
    const words = line.search(/one-time code/i);
    if (wantsCode && (codeAnnounced || words >= 0)) {
      page.code ??= /\b[A-Z0-9]{4,5}-[A-Z0-9]{4,6}\b/.exec(codeAnnounced ? line : line.slice(words))?.[0];
      codeAnnounced = true;
    }
  };
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    if (read >= maxStreamChars || (page.url && (page.code || !wantsCode))) return;
    const lines = (rest + chunk.slice(0, maxStreamChars - read)).split(/[\r\n]/);
    read += chunk.length;
    // Enough of an overlong line is kept to drop it whole when it ends.
    rest = (lines.pop() ?? '').slice(0, maxLineChars + 1);
    for (const line of lines) if (line.length <= maxLineChars) examine(stripVTControlCharacters(line));
    found({ ...page });
  });
}

/** The address is given as it was parsed, so that whoever opens it reads the host that was checked. */
function signInUrlIn(line: string): string | undefined {
  for (const [text] of line.matchAll(/https:\/\/[^\s"'<>`\p{Cc}]+/gu)) {
    const url = tryParseUrl(withoutEnd(text, /[).,;:!?\]}]/));
    if (url && !url.username && !url.password && !url.port && isSignInHost(url.hostname)) return url.href;
  }
  return undefined;
}

function isSignInHost(hostname: string): boolean {
  const host = hostname.replace(/\.$/, '');
  return signInHosts.some((allowed) => host === allowed || host.endsWith(`.${allowed}`));
}
