import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { assertPaidUseAllowed, paidFallbackAllowed, paidUseCause } from '../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Route } from '../../../common/records/route.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { helperDeadline } from '../../../common/time/time-limit.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineResult, SessionRef } from '../../engines/contract/engine-request.ts';
import type { RunnerOptions } from '../../models/helper-calls/book-helper-call.ts';
import { bookHelperCall } from '../../models/helper-calls/book-helper-call.ts';
import { LineMeter } from '../../models/helper-calls/line-meter.ts';
import { markFailedAccounts } from '../../models/helper-calls/mark-failed-accounts.ts';
import { routeRuntimePrompt } from '../../models/helper-calls/route-runtime-prompt.ts';
import { helperFolder, runHelperCall } from '../../models/helper-calls/run-helper-call.ts';
import type {
  ConversationOpener,
  ConversationOptions,
  LineAnswer,
  LineRequest,
  TextConversation,
} from '../../models/helper-calls/text-conversation.ts';
import { answeredText, historyHeading } from '../../models/helper-calls/text-conversation.ts';
import type { Services } from '../../services.ts';
import { withOwnCost } from './open-kept-session.ts';

const warmUpMs = 4 * secondMs;

interface Way {
  route: Route;
  account: Account;
  /** The provider's name for it. */
  model: string;
  /** For an engine that takes no schema, it names the form of the answers too. */
  system: string;
  session?: SessionRef;
  /** The session's running sum, where the engine reports one. */
  spent?: { ref: string; usd: number };
}

/** Conversations that stay on one model, account and engine session, and move on when the account fails. */
export function callVoiceText(services: Services, runner: Omit<RunnerOptions, 'bound'> = {}): ConversationOpener {
  return (options) => new KeptConversation(services, runner, options);
}

class KeptConversation implements TextConversation {
  #on?: Way;
  #closed = false;
  readonly #queue = new SerialQueue();
  readonly #history: { said: string; answered: string }[] = [];
  readonly #label: string;

  constructor(
    private readonly services: Services,
    private readonly runner: Omit<RunnerOptions, 'bound'>,
    private readonly options: ConversationOptions,
  ) {
    this.#label = options.label ?? 'call voice';
  }

  open(): void {
    // A line that waits behind it would be lost when it hangs.
    this.#inTurn(() => waitAtMost(warmUpMs, this.#warmUp())).catch(() => {});
  }

  say(line: LineRequest): Promise<LineAnswer> {
    // The time runs while the line waits, so that lines cannot pile up behind a model that hangs.
    const signal = helperDeadline(this.runner.timeoutMs, line.signal, line.deadlineMs);
    return this.#inTurn(() => this.#say({ ...line, signal }));
  }

  close(): void {
    this.#closed = true;
    this.#dropWay();
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.#queue.run(work);
  }

  async #warmUp(): Promise<void> {
    if (this.#closed || this.#on) return;
    const { engines, settings, clock } = this.services;
    const way = await this.#takeWay();
    const { route, account, model } = way;
    assertPaidUseAllowed(settings, account, this.#label, { now: clock.now(), model });
    const engine = engines.get(route.engine);
    if (!engine.keepOpen) return engine.prewarm?.(account);
    const outputSchema = this.options.schema;
    const [system, cwd] = [{ stable: way.system, volatile: '' }, helperFolder(this.services)];
    const session = await engine.keepOpen({ account, model, effort: route.effort, system, cwd, outputSchema });
    // A line that did not wait for it may have opened one of its own.
    if (this.#isOn(way) && !way.session) way.session = session;
    else this.#unload(way, session);
  }

  async #say(line: LineRequest & { signal: AbortSignal }): Promise<LineAnswer> {
    this.#assertOpen();
    line.signal.throwIfAborted();
    const mayGoOn = () => !this.#closed && !line.signal.aborted;
    const again = async (avoid?: string[]) => {
      const way = await this.#takeWay(avoid);
      line.onRestart?.();
      return this.#attempt(way, line);
    };

    let last = await this.#attempt(this.#usableWay() ?? (await this.#takeWay()), line);
    const { code, details } = last.result.error ?? {};
    if (((last.kept && code === 'conflict') || details?.newKey) && mayGoOn()) last = await again();
    if (last.failedIds.length > 0 && mayGoOn()) {
      last = await again(last.failedIds);
      if (last.failedIds.length > 0)
        throw new OstrelError('unavailable', `No account can run the ${this.#label} now (${last.by}).`);
    }
    const { by, kept, result } = last;
    const { text, structured, usage, stop, error } = result;
    if (stop !== 'done')
      throw new OstrelError(
        error?.code ?? 'internal',
        error?.message ?? `The ${this.#label} could not answer (${by}).`,
      );
    this.#remember(line.input, answeredText(result));
    return dropUndefined({ text, by, kept, structured, usage });
  }

  async #attempt(way: Way, { input, signal, onText }: LineRequest & { signal: AbortSignal }) {
    const { services, options } = this;
    const { route, account, model, session, system } = way;
    const { schema, purpose } = options;
    const meter = new LineMeter(services.clock);
    const onEvent = (event: EngineEvent) => {
      meter.see(event);
      if (event.type === 'text') onText?.(event.delta);
    };
    const texts = [...(session ? [] : this.#historyTexts()), input];
    const run = { system, schema, signal, session, onEvent, keep: true, purpose: this.#label };
    const reported = await runHelperCall(
      services,
      route.engine,
      { account, model, effort: route.effort },
      { ...run, input: texts.map((text) => ({ type: 'text', text })) },
    );

    const result = reported.session ? withOwnCost(reported, way.spent, reported.session.ref) : reported;
    if (result.usage) bookHelperCall(services, this.runner, purpose, { account, route, usage: result.usage });
    const kept = session !== undefined;
    services.log.info(`${this.#label} line`, { model: route.modelId, kept, ...meter.fields(result) });
    const failedIds = markFailedAccounts(services, this.runner, account, model, result);
    this.#keepSession(way, reported, failedIds.length === 0 && ['done', 'interrupted'].includes(result.stop));
    return { result, kept, failedIds, by: route.modelId };
  }

  #keepSession(way: Way, result: EngineResult, isSound: boolean): void {
    const session = this.services.engines.get(way.route.engine).caps.sessions ? result.session : undefined;
    const isOther = session !== undefined && session.ref !== way.session?.ref;
    if (this.#on !== way || !isSound) {
      if (isOther || this.#on !== way) this.#unload(way, session);
      this.#dropWay();
    } else if (session) {
      if (isOther) this.#unload(way, way.session);
      way.session = { ref: session.ref, generation: session.generation };
      const usd = result.usage?.costUsd;
      if (usd !== undefined) way.spent = { ref: session.ref, usd };
    }
  }

  /** The way, unless its account was switched off since, or would now cost money that may not be spent. */
  #usableWay(): Way | undefined {
    const { accounts, settings, clock } = this.services;
    const way = this.#on;
    const account = way && accounts.get(way.account.id);
    if (account?.enabled && way && (paidFallbackAllowed(settings) || !paidUseCause(account, clock.now(), way.model)))
      return Object.assign(way, { account });
    this.#dropWay();
    return undefined;
  }

  async #takeWay(exclude: string[] = []): Promise<Way> {
    const { services } = this;
    const { purpose, effort, schema, system, bound } = this.options;
    const route = await routeRuntimePrompt(services, purpose, { ...bound, exclude }, effort);
    if (exclude.includes(route.accountId))
      throw new OstrelError('unavailable', `No other account can run the ${this.#label} now.`);
    const [account, entry] = [services.accounts.get(route.accountId), services.catalog.get(route.modelId)];
    if (!account || !entry) throw new Error(`${this.#label}: routed account/model vanished`);
    this.#assertOpen();
    const mustBeTold = schema && !services.engines.get(route.engine).caps.structured;
    const form = mustBeTold ? `\n\nThe JSON schema of each of my answers: ${JSON.stringify(schema)}` : '';
    this.#on = { route, account, model: entry.model, system: system + form };
    return this.#on;
  }

  #isOn(way: Way): boolean {
    return this.#on === way;
  }

  #assertOpen(): void {
    if (this.#closed) throw new OstrelError('unavailable', `This ${this.#label} is closed.`);
  }

  #dropWay(): void {
    if (this.#on) this.#unload(this.#on, this.#on.session);
    this.#on = undefined;
  }

  #unload({ route, account }: Way, session: SessionRef | undefined): void {
    const unload = async () => session && this.services.engines.get(route.engine).unload?.(account, session.ref);
    unload().catch(() => {});
  }

  #historyTexts(): string[] {
    const pairs = this.#history.flatMap(({ said, answered }) => [said, `I answered: ${answered}`]);
    return pairs.length > 0 ? [historyHeading, ...pairs] : [];
  }

  #remember(said: string, answered: string): void {
    const { lines, chars } = this.options.history ?? { lines: 24, chars: 8000 };
    const history = this.#history;
    const size = () => history.reduce((sum, pair) => sum + pair.said.length + pair.answered.length, 0);
    history.push({ said, answered });
    while (history.length > lines || size() > chars) history.shift();
  }
}
