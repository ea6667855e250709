import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject } from '../../../../common/json.ts';
import type { Account } from '../../../../common/records/account.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { hourMs, minuteMs, secondMs } from '../../../../common/time/durations.ts';
import type { ClaudeLogin } from '../../../models/accounts/detection/login-status.ts';
import { readClaudeLogin } from '../../../models/accounts/detection/login-status.ts';
import { claudeFreePlanText } from '../../../models/accounts/try/failure-texts.ts';
import { claudeUsage } from '../../../models/accounts/usage/claude-usage.ts';
import type { CliExecutable, CliResult, RunCliOptions } from '../../cli/run-cli.ts';
import { runCli } from '../../cli/run-cli.ts';
import type { AccountCheck } from '../../contract/engine.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import { envFor, graceMs } from '../claude-cli.ts';
import { noMcpArgs, printArgs, systemPromptArgs } from '../command-line.ts';
import { controlRequest, initRequest, jsonLines, objectsIn } from '../input-lines.ts';
import type { InitPayload } from './init-payload.ts';
import { readInitPayload } from './init-payload.ts';

const timeoutMs = 30 * secondMs;
const throttleMs = minuteMs;
const signInKnownMs = 6 * hourMs;
const probeArgs = [...printArgs, ...systemPromptArgs(undefined), ...noMcpArgs, '--no-session-persistence'];

export const unansweredCheck: AccountCheck = {
  state: 'error',
  message: 'Claude Code did not answer the account check.',
};

interface ProbeAnswer {
  usage: ReturnType<typeof claudeUsage>;
  init?: InitPayload;
  failed: boolean;
}

interface Known {
  probe?: { answer: ProbeAnswer; at: number };
  /** The last one that had models. */
  init?: InitPayload;
  running?: Promise<ProbeAnswer>;
  signIn?: { status: ClaudeLogin; at: number };
}

/** Asks Claude Code for an account's sign-in, usage and models, and keeps the answers so that checks cost little. */
export class ClaudeAuthProbe {
  readonly #known = new Map<string, Known>();

  constructor(private readonly options: ClaudeOptions) {}

  async check(program: CliExecutable, account: Account, background = false): Promise<AccountCheck> {
    return (background && (await this.#byKnownSignIn(program, account))) || this.#withStatus(program, account);
  }

  async probe(program: CliExecutable, account: Account): Promise<ProbeAnswer> {
    const known = this.#of(account);
    if (known.probe && Math.abs(this.options.clock.now() - known.probe.at) < throttleMs) return known.probe.answer;
    known.running ??= this.#probe(program, account, known).finally(() => (known.running = undefined));
    return known.running;
  }

  /** Saves a process where the usage probe alone shows that the same login still holds. */
  async #byKnownSignIn(program: CliExecutable, account: Account): Promise<AccountCheck | undefined> {
    const { signIn } = this.#of(account);
    if (!signIn || this.options.clock.now() - signIn.at > signInKnownMs) return undefined;
    const { status } = signIn;
    const probe = await this.probe(program, account);
    const email = probe.init?.account?.email;
    const isSameLogin = !email || !status.email || email === status.email;
    const isSamePlan = !status.plan || planOf(status, probe) === status.plan;
    return !probe.failed && probe.usage.limits && isSameLogin && isSamePlan ? reading(status, probe) : undefined;
  }

  async #withStatus(program: CliExecutable, account: Account): Promise<AccountCheck> {
    const result = await this.#run(program, account, ['auth', 'status', '--json'], {
      owner: `claude-status:${account.id}`,
    });
    const status = readClaudeLogin(result);
    if (result.timedOut || status.loggedIn === undefined) return unansweredCheck;
    const known = this.#of(account);
    const { email, plan } = status;
    // What was read for another login says nothing of this one.
    if (!status.loggedIn || (known.signIn && known.signIn.status.email !== email)) known.probe = known.init = undefined;
    known.signIn = undefined;
    if (!status.loggedIn) return { state: 'needs_login', message: 'Sign in to Claude Code.' };
    if (plan === 'free')
      return dropUndefined({ state: 'error', message: claudeFreePlanText, email, plan, lasting: true });
    known.signIn = { status, at: this.options.clock.now() };
    return reading(status, await this.probe(program, account));
  }

  async #probe(program: CliExecutable, account: Account, known: Known): Promise<ProbeAnswer> {
    const output = await this.#run(program, account, probeArgs, {
      owner: `claude-usage:${account.id}`,
      stdin: jsonLines([initRequest, controlRequest('usage', { subtype: 'get_usage' })]),
      maxBytes: mebibyte,
      until: (stdout) => ['init', 'usage'].every((id) => readControlAnswers(stdout).has(id)),
    }).catch(() => undefined);
    const answers = readControlAnswers(output?.stdout ?? '');
    const at = this.options.clock.now();
    const read = readInitPayload(answers.get('init')?.response);
    if (read?.models.length) known.init = read;
    const init = known.init ? { models: known.init.models, account: read?.account ?? known.init.account } : read;
    const answer = { usage: claudeUsage(answers.get('usage')?.response, at), init, failed: !answers.has('init') };
    known.probe = { answer, at };
    return answer;
  }

  #run(program: CliExecutable, account: Account, args: string[], more: RunCliOptions): Promise<CliResult> {
    const { options } = this;
    const run = {
      env: envFor(options, account),
      cwd: options.cwd,
      timeoutMs,
      graceMs,
      group: `claude:${account.id}`,
    };
    return runCli(options.supervisor, program, args, { ...run, ...more });
  }

  #of({ id }: Account): Known {
    const known = this.#known.get(id) ?? {};
    this.#known.set(id, known);
    return known;
  }
}

/** The `response` of each answered control request, by its id. */
export function readControlAnswers(stdout: string): Map<unknown, JsonObject> {
  const answers = objectsIn(stdout).filter(({ type }) => type === 'control_response');
  return new Map(answers.map(({ response }) => [asObject(response).request_id, asObject(response)]));
}

function reading(status: ClaudeLogin, probe: ProbeAnswer): AccountCheck {
  const account = probe.init?.account;
  const plan = planOf(status, probe) ?? account?.plan;
  return dropUndefined({ state: 'ok', email: status.email ?? account?.email, plan, limits: probe.usage.limits });
}

/** The usage answer knows "ultra" only as "max". */
function planOf({ plan, method }: ClaudeLogin, { usage }: ProbeAnswer): string | undefined {
  if (plan === 'ultra' && usage.plan === 'max') return plan;
  return usage.plan ?? plan ?? (method === 'api' ? method : undefined);
}
