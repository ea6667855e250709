import { isErrorCode, OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { LineSplitter } from '../../../../common/text/line-splitter.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { SecretUser } from '../../../security/secrets/vault/use-secret.ts';
import type { Services } from '../../../services.ts';
import type { DesktopBroker } from '../broker/desktop-broker.ts';
import { lockAfterSignIn } from './lock-after-sign-in.ts';
import { readSignInStatus, type SignInConfig, type SignInStatus } from './sign-in-status.ts';

const place = ['computer.signin', 'config'] as const;
const ops = ['signin_status', 'signin_store', 'signin_clear', 'signin_options', 'signin_handled'] as const;

const answerMs = 20_000;
let lastId = 0;

/** Lets Windows sign in by itself after a restart, so that the company goes on. The broker keeps a copy of the password. */
export class SignInAfterRestart {
  readonly #changes = new SerialQueue();
  readonly #end = new AbortController();

  constructor(
    private readonly services: Pick<Services, 'secrets' | 'kv' | 'log' | 'clock' | 'supervisor'>,
    private readonly broker: Pick<DesktopBroker, 'reachable' | 'connect' | 'setupNote'>,
  ) {}

  config(): SignInConfig | undefined {
    return this.services.kv.get<SignInConfig>(...place);
  }

  async status(): Promise<SignInStatus> {
    return readSignInStatus(await this.ask('signin_status'));
  }

  /** Windows checks the password before anything is kept. */
  async enable(secretId: string, by: SecretUser, lockAfter = this.config()?.lockAfter ?? true): Promise<SignInStatus> {
    const { secrets, kv, clock, log } = this.services;
    const found = secrets.find(secretId);
    if (!found) throw new OstrelError('not_found', 'That secret is not in the catalog.');
    this.#checkBroker();
    const password = await secrets.use(secretId, by, 'windows-sign-in');
    const answer = await this.ask('signin_store', { password, lockAfter });
    const config: SignInConfig = { secretId, lockAfter, ...(found.group && { groupId: found.group.id }) };
    kv.set(...place, config, clock.now());
    log.info('sign-in after restart enabled', { secretId, lockAfter });
    return readSignInStatus(answer);
  }

  /** Nothing when there is no broker that could forget the password. */
  async disable(): Promise<SignInStatus | undefined> {
    this.services.kv.delete(...place);
    if (!this.broker.reachable()) return undefined;
    const answer = await this.ask('signin_clear');
    this.services.log.info('sign-in after restart disabled');
    return readSignInStatus(answer);
  }

  async setLockAfter(lockAfter: boolean): Promise<SignInStatus> {
    const config = this.config();
    if (config) this.services.kv.set(...place, { ...config, lockAfter }, this.services.clock.now());
    return readSignInStatus(await this.ask('signin_options', { lockAfter }));
  }

  /** From now on the broker's copy follows the secret. After a sign-in that nobody made, the screen is locked. */
  start(): void {
    const { signal } = this.#end;
    signal.addEventListener('abort', this.#follow());
    void lockAfterSignIn(this.services, this, { broker: this.broker, signal });
  }

  stop(): void {
    this.#end.abort();
  }

  #follow(): () => void {
    const { secrets, log } = this.services;
    return secrets.observe((id) => {
      void this.#changes.run(() =>
        guardedAsync(log, 'sign-in after restart: catalog change not handed to the broker', async () => {
          const config = this.config();
          if (!config || (id !== config.secretId && id !== config.groupId)) return;
          if (secrets.find(config.secretId)) await this.enable(config.secretId, 'system');
          else await this.disable();
        }),
      );
    });
  }

  ask(op: SignInOp, args?: object): Promise<unknown> {
    this.#checkBroker();
    return askSignIn(this.broker, op, args);
  }

  #checkBroker(): void {
    if (this.broker.reachable()) return;
    const note = this.broker.setupNote();
    throwUnavailable(
      note
        ? `Tamsel cannot sign in after a restart here. ${note}`
        : 'The desktop broker is not installed on this PC, so Tamsel cannot sign in after a restart here (Windows only; the broker comes with the app and asks Windows once for a Yes).',
    );
  }
}

type SignInOp = (typeof ops)[number];

/** One question to the broker about signing in, on a connection of its own. */
async function askSignIn(
  broker: Pick<DesktopBroker, 'connect'>,
  op: SignInOp,
  args: object = {},
  timeoutMs = answerMs,
): Promise<unknown> {
  if (!ops.includes(op)) throw new OstrelError('bad_request', `Unknown broker op ${op}.`);
  const { child, exited, release } = broker.connect();
  const id = ++lastId;
  const lines = new LineSplitter();
  let timer: unknown;
  try {
    return await new Promise((resolve, reject) => {
      timer = unrefTimers.set(
        () => reject(new OstrelError('timeout', 'The desktop broker did not answer.')),
        timeoutMs,
      );
      void exited.then(() => reject(new OstrelError('unavailable', 'The desktop broker closed the connection.')));
      child.stdout?.setEncoding('utf8').on('data', (text: string) => {
        for (const line of lines.take(text)) {
          if (!line.trim()) continue;
          const said = tryParseJson(line);
          if (said === undefined) {
            reject(new OstrelError('internal', 'The desktop broker sent an unreadable line.'));
            return;
          }
          const { ready, id: answered, ok, result, error } = asObject(said);
          if (ready === true) child.stdin?.write(`${JSON.stringify({ id, op, args })}\n`);
          else if (answered === id && ok === true) resolve(result);
          else if (answered === id) reject(refusal(asObject(error)));
        }
      });
    });
  } finally {
    unrefTimers.clear(timer);
    void release().catch(() => {});
  }
}

/** Its own code goes along, since only some of them are ours. */
function refusal({ code, message }: Record<string, unknown>): OstrelError {
  const known = isErrorCode(code) ? code : code === 'wrong_password' ? 'forbidden' : 'internal';
  return new OstrelError(known, asText(message) || 'The desktop broker refused.', { details: { code } });
}
