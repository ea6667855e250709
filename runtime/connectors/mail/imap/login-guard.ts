import { SerialQueue } from '../../../../common/serial-queue.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { type Clock, systemClock } from '../../../../common/time/clock.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailLogin } from '../mail-server.ts';
import type { MailTarget } from '../mail-target.ts';
import type { CommandResult } from './imap-command.ts';
import { ImapCommandError } from './imap-command-error.ts';
import type { ImapConnection } from './imap-connection.ts';
import { imapString } from './imap-strings.ts';

const maxRefused = 4;
const grantEveryMs = 10 * minuteMs;
const passing = ['UNAVAILABLE', 'INUSE', 'LIMIT', 'SERVERBUG'];
/** The person must do something first, so another method would only be refused as well. */
const final = ['ALERT', 'CONTACTADMIN', 'EXPIRED', 'PRIVACYREQUIRED', 'AUTHORIZATIONFAILED'];

/** So many logins were refused that the provider could lock the mailbox: nothing more is tried. */
export class LoginsSpent extends ReconnectNeeded {
  override readonly name = 'LoginsSpent';
}

/** One for each mailbox and its settings. Every login goes through it, one after another. */
export class ImapLoginGuard {
  readonly #queue = new SerialQueue();
  /** Refused commands since the last success; one attempt may send two. */
  #failed = 0;
  #refusals = 0;
  #worked?: LoginMethod;
  #reason = '';
  #granted = Number.NEGATIVE_INFINITY;
  /** A digest of the login that was refused. */
  #wrong = '';

  constructor(private readonly clock: Clock = systemClock) {}

  get refused(): number {
    return this.#failed;
  }

  login(connection: ImapConnection, credentials: () => Promise<MailLogin>): Promise<void> {
    return this.#queue.run(async () => {
      const login = await credentials();
      const digest = sha256Hex(JSON.stringify(login));
      // The person has corrected it.
      if (digest !== this.#wrong) this.#forget();
      if (this.#failed >= maxRefused) throw this.#spent();
      try {
        this.#worked = await logIn(connection, login, {
          method: this.#worked,
          fallback: !this.#worked && this.#refusals === 0 && maxRefused - this.#failed >= 2,
          onRefused: () => this.#failed++,
        });
        this.#forget();
      } catch (error) {
        if (!(error instanceof ReconnectNeeded)) throw error;
        this.#wrong = digest;
        this.#refusals++;
        this.#reason = error.message;
        throw this.#failed >= maxRefused ? this.#spent() : error;
      }
    });
  }

  /** Lets a stopped guard try once more, at most every ten minutes. */
  grant(): void {
    const now = this.clock.now();
    if (this.#failed < maxRefused || Math.abs(now - this.#granted) < grantEveryMs) return;
    this.#granted = now;
    this.#failed = maxRefused - 1;
  }

  #forget(): void {
    this.#failed = 0;
    this.#refusals = 0;
  }

  #spent(): LoginsSpent {
    const reason = withoutEnd(this.#reason, /[. ]/) || 'The mail server refused the login';
    const next = this.#granted + grantEveryMs;
    const from = next > this.clock.now() ? ` from ${clockTime(next, undefined)}` : '';
    return new LoginsSpent(
      `${reason}. Tamsel stopped after ${maxRefused} refused logins so the provider does not lock the mailbox; connecting again tries once more${from}.`,
    );
  }
}

export function imapLogin(connection: ImapConnection, target: MailTarget): Promise<void> {
  return (target.series ?? new ImapLoginGuard()).login(connection, () => target.login());
}

type LoginMethod = 'plain' | 'login';

interface LoginOptions {
  /** What worked before. */
  method?: LoginMethod;
  /** May try the other method after a refusal. */
  fallback?: boolean;
  /** For every refused command that a provider counts. */
  onRefused?(): void;
}

/** Gives the method that worked. A refused login is a `ReconnectNeeded`. */
export async function logIn(
  connection: ImapConnection,
  login: MailLogin,
  { method, fallback, onRefused }: LoginOptions = {},
): Promise<LoginMethod> {
  let answer: CommandResult | undefined;
  const attempt = async (way: LoginMethod): Promise<LoginMethod> => {
    try {
      answer = await (way === 'plain' ? authenticatePlain(connection, login) : plainLogin(connection, login));
      return way;
    } catch (error) {
      if (error instanceof ImapCommandError && !error.hasCode(...passing)) onRefused?.();
      throw error;
    }
  };
  const first = method === 'login' || !connection.has('AUTH=PLAIN') ? 'login' : 'plain';
  const worked = await attempt(first)
    .catch((error) => {
      if (first === 'plain' && fallback && allowsFallback(connection, error)) return attempt('login');
      throw error;
    })
    .catch((error) => {
      throw error instanceof ImapCommandError ? refusedLogin(connection, error) : error;
    });
  if (!/^CAPABILITY /i.test(answer?.code ?? '')) await connection.capability();
  return worked;
}

function refusedLogin({ server }: ImapConnection, error: ImapCommandError): Error {
  return error.hasCode(...passing)
    ? new McpTransportError(`${server.host} cannot sign in right now – try again later.`)
    : new ReconnectNeeded(loginRefusedText(error));
}

function authenticatePlain(connection: ImapConnection, { user, password }: MailLogin) {
  const response = Buffer.from(`\0${user}\0${password}`).toString('base64');
  const secrets = [response, password];
  if (connection.has('SASL-IR')) return connection.command([`AUTHENTICATE PLAIN ${response}`], { secrets });
  const answers = [response];
  // An unexpected second question is cancelled.
  const onCont = () => connection.answer(answers.shift() ?? '*');
  return connection.command(['AUTHENTICATE PLAIN'], { onCont, secrets });
}

async function plainLogin(connection: ImapConnection, { user, password }: MailLogin) {
  if (connection.has('LOGINDISABLED')) {
    throw new McpTransportError(`${connection.server.host} does not allow a password login here.`);
  }
  const argument = imapString(password);
  return connection.command(['LOGIN', imapString(user), argument], { secrets: [password, String(argument)] });
}

function allowsFallback(connection: ImapConnection, error: unknown): boolean {
  const isFinal = !(error instanceof ImapCommandError) || error.alert || error.hasCode(...passing, ...final);
  return !isFinal && !connection.has('LOGINDISABLED') && connection.isOpen;
}

function loginRefusedText({ code, said, alert }: ImapCommandError): string {
  const told = `${code ? `${code.split(' ')[0]} ` : ''}${said}${alert ? ` [ALERT] ${alert}` : ''}`;
  const words = told.replace(/["\\]/g, "'").slice(0, 120).trim();
  return words
    ? `The mail server refused the login (server: "${words}").`
    : 'The mail server refused the login – check the address and the app password.';
}
