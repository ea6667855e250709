import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { deferred } from '../../../../common/deferred.ts';
import { errorText } from '../../../../common/errors.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { UsageLimits } from '../../../../common/records/account.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { FileScope } from '../../../security/gate/file-scope.ts';
import type { RpcNotification } from '../../cli/stdio-rpc.ts';
import { isVerifiedCliVersion } from '../../cli/verified-cli-version.ts';
import { type EngineEvent, emitEvent } from '../../contract/engine-event.ts';
import type { EngineRequest, EngineResult, TraceCall } from '../../contract/engine-request.ts';
import { WireToolNames } from '../../shared/tool-calls.ts';
import { type CodexConnection, tryRequest } from '../app-server/codex-connection.ts';
import { closedNotification } from '../app-server/codex-server.ts';
import { injectItems, injectTrace } from '../rebuild/inject-items.ts';
import { type AskedTurn, answerServerRequest } from '../requests/answer-server-request.ts';
import { CodexApprovals } from '../requests/codex-approvals.ts';
import type { CodexContext } from '../threads/codex-context.ts';
import type { CodexHost } from '../threads/codex-host.ts';
import { abortableRpc } from '../threads/thread-requests.ts';
import { TranscriptReader } from './transcript-reader.ts';
import { textInput } from './turn-input.ts';
import { TurnItems } from './turn-items.ts';
import { codexTurnStop, type TurnEnd } from './turn-stop.ts';
import { TurnUsage } from './turn-usage.ts';

const interruptGraceMs = 10 * secondMs;
const silenceMs = minuteMs;
/** A model that owes a structured answer and only ever calls tools is stopped after so many calls. */
const maxStructuredCalls = 12;

export interface OpenThread {
  host: CodexHost;
  rpc: CodexConnection;
  threadId: string;
  isHelper: boolean;
  /** Nothing for a helper. */
  scope?: FileScope;
}

/** One turn on an open thread, from `turn/start` to its end. */
export class CodexTurn {
  turnId?: string;

  readonly #emit = (event: EngineEvent) => emitEvent(this.request, event);
  readonly #asked: AskedTurn;
  readonly #usage: TurnUsage;
  readonly #items: TurnItems;
  readonly #steered = new SteeredLines((texts) => void this.#steer(texts));
  /** What Codex said before the turn's id was known. */
  readonly #early: RpcNotification[] = [];
  readonly #started = deferred<void>();
  readonly #ended = deferred<TurnEnd>();
  #lastError?: JsonObject;
  #silentMs?: number;
  #silenceTimer: unknown;
  #graceTimer: unknown;
  #over = false;

  constructor(
    private readonly context: CodexContext,
    private readonly request: EngineRequest,
    private readonly thread: OpenThread,
  ) {
    const { security, clock, commandRefusal } = context.options;
    const { agentId, runId, signal } = request;
    const { host, threadId, isHelper } = thread;
    const scope = this.#scope;
    const emit = this.#emit;
    const tools = new WireToolNames(request.tools);
    const managed = !isHelper && isVerifiedCliVersion('codex', host.server.cliVersion ?? '');
    const reader = new TranscriptReader(emit, (name) => tools.ours(name) !== undefined, managed);
    this.#usage = new TurnUsage(host.tokenTotals.get(threadId), request.session?.contextTokens);
    this.#items = new TurnItems({ emit, reader, clock, usage: this.#usage });
    this.#asked = {
      approvals:
        scope &&
        new CodexApprovals(
          security(),
          { agentId, runId, signal },
          // Without a sandbox, each is the gate's to judge.
          scope.write === 'all' ? 'ask' : scope.commands,
        ),
      callTool: (name, args, callId) => request.callTool(name, args, callId),
      show: (content) =>
        injectItems(thread.rpc, threadId, [{ type: 'message', role: 'user', content }]).catch(() => {}),
      tools,
      reader,
      emit,
      commandRefusal,
    };
  }

  async run(input: JsonObject[]): Promise<EngineResult> {
    const { host, threadId } = this.thread;
    const { signal } = this.request;
    const interrupt = () => this.#interrupt();
    const watch = (limits: UsageLimits) => this.#emit({ type: 'limits', limits });
    const unregister = host.server.register(threadId, {
      onNotification: (notification) => this.#hear(notification),
      // A request may refer to an item whose notification still waits among the early ones.
      onServerRequest: (method, params) =>
        this.#started.promise.then(() => answerServerRequest(this.#asked, method, params)),
    });
    host.watchers.add(watch);
    signal.addEventListener('abort', interrupt);
    try {
      if (!signal.aborted) this.request.beforeDispatch?.();
      await this.#start(input);
      return this.#result(await this.#ended.promise);
    } finally {
      this.#over = true;
      unrefTimers.clear(this.#silenceTimer);
      unrefTimers.clear(this.#graceTimer);
      signal.removeEventListener('abort', interrupt);
      host.watchers.delete(watch);
      unregister();
    }
  }

  steer(text: string, taken?: () => void): boolean {
    if (!this.#isRunning()) return false;
    this.#steered.add(text, taken);
    return true;
  }

  recall(taken: () => void): boolean {
    return this.#steered.recall(taken);
  }

  async tell(call: TraceCall): Promise<boolean> {
    const { rpc, threadId } = this.thread;
    if (!this.#isRunning()) return false;
    return injectTrace(rpc, threadId, randomUUID(), [call]).then(
      () => true,
      () => false,
    );
  }

  async setModel(model: string, effort: Effort): Promise<boolean> {
    const { rpc, threadId } = this.thread;
    if (!this.#isRunning()) return false;
    const update = { threadId, turnId: this.turnId, model, effort: this.context.models.effortFor(model, effort) };
    const answer = await rpc.request('turn/settings/update', update).catch(() => undefined);
    if (asObject(answer).status !== 'applied') return false;
    this.#emit({ type: 'model', model, effort });
    return true;
  }

  /** What it may do by itself. Codex offers its patch tool even to a helper, which only reads. */
  get #scope(): FileScope | undefined {
    return this.request.readOnly ? undefined : this.thread.scope;
  }

  #isRunning(): boolean {
    return this.turnId !== undefined && !this.#over;
  }

  async #steer(texts: string[]): Promise<void> {
    const { rpc, threadId } = this.thread;
    if (!this.#isRunning()) return;
    const params = { threadId, expectedTurnId: this.turnId, input: texts.map(textInput) };
    await rpc.request('turn/steer', params).catch((error) => {
      // The turn may have ended while the lines were on their way: they were not taken.
      if (!/no active turn/i.test(errorText(error))) {
        this.context.options.log('codex line not steered', { error: errorText(error) });
      }
    });
  }

  async #start(input: JsonObject[]): Promise<void> {
    const { model, effort, outputSchema, signal } = this.request;
    const { host, rpc, threadId, isHelper } = this.thread;
    const params = {
      threadId,
      input,
      model,
      ...codexPolicies(this.#scope),
      effort: this.context.models.effortFor(model, effort),
      summary: isHelper ? 'none' : 'auto',
      outputSchema,
    };
    const answer = await abortableRpc(rpc, signal, (ended) => host.lateEnds.set(threadId, ended))
      .request('turn/start', params, 0)
      .catch(
        (error) => signal.aborted || this.context.options.log('codex turn not started', { error: errorText(error) }),
      );
    this.turnId = asText(asObject(asObject(answer).turn).id) || undefined;
    if (!this.turnId) return this.#ended.resolve({ status: rpc.isClosed ? 'closed' : 'failed' });
    if (isHelper && outputSchema) {
      this.#silenceTimer = unrefTimers.set(() => {
        this.#silentMs = silenceMs;
        this.#interrupt();
      }, silenceMs);
    }
    for (const notification of this.#early.splice(0)) this.#hear(notification);
    this.#started.resolve();
    if (signal.aborted) this.#interrupt();
  }

  #interrupt(): void {
    const { rpc, threadId } = this.thread;
    if (!this.turnId || this.#graceTimer) return;
    void tryRequest(rpc, 'turn/interrupt', { threadId, turnId: this.turnId });
    this.#graceTimer = unrefTimers.set(() => this.#ended.resolve({ status: 'interrupted' }), interruptGraceMs);
  }

  #hear(notification: RpcNotification): void {
    const { method, params } = notification;
    const isUsage = method === 'thread/tokenUsage/updated';
    if (method === closedNotification) this.#ended.resolve({ status: 'closed' });
    else if (!this.turnId) this.#early.push(notification);
    else if (method === 'turn/completed') this.#completed(asObject(params.turn));
    else if (typeof params.turnId === 'string' && params.turnId !== this.turnId) {
      if (isUsage) this.#usage.skip(params);
    } else if (isUsage) this.#count(params);
    else if (method === 'rawResponseItem/completed') this.#raw(asObject(params.item));
    else if (method === 'error' && params.willRetry !== true) this.#lastError = asObject(params.error);
    else {
      const item = asObject(params.item);
      if (method.startsWith('item/') && item.type !== 'userMessage') unrefTimers.clear(this.#silenceTimer);
      if (method === 'item/started') this.#asked.approvals?.seen(item);
      this.#items.take(notification);
      if (method === 'item/started') this.#steered.started(item);
      else if (method === 'item/completed') this.#steered.completed(item);
    }
  }

  #completed({ id = this.turnId, status, error }: JsonObject): void {
    if (id !== this.turnId) return;
    this.#ended.resolve({ status: asText(status) || 'failed', error: isPlainObject(error) ? error : this.#lastError });
  }

  #count(params: JsonObject): void {
    const event = this.#usage.add(params);
    this.#steered.stepEnded();
    if (event) {
      this.#emit(event);
      this.#emit({ type: 'spent', usage: { ...this.#usage.sum } });
    }
    if (this.request.outputSchema && this.#usage.modelCalls >= maxStructuredCalls) this.#interrupt();
  }

  #raw(item: JsonObject): void {
    const { reader } = this.#asked;
    reader.raw(item);
    if (reader.hostFull) this.thread.host.server.recycle('code-mode host full');
    if (reader.hostFull || reader.hostMissing !== undefined) this.#interrupt();
  }

  #result(end: TurnEnd): EngineResult {
    const { signal, outputSchema } = this.request;
    const { reader } = this.#asked;
    const { files, compacted } = this.#items;
    const { sum: usage, contextTokens, contextWindow } = this.#usage;
    reader.flush();
    const text = this.#items.answer(this.thread.isHelper);
    const { hostMissing, hostFull } = reader;
    const stop = codexTurnStop(end, { hostMissing, hostFull, aborted: signal.aborted, silentMs: this.#silentMs });
    return {
      ...stop,
      text,
      usage,
      contextTokens,
      contextWindow,
      ...(stop.stop === 'done' && outputSchema && { structured: tryParseJson(text.trim()) }),
      ...(files.length > 0 && { files }),
      ...(compacted && { compacted }),
    };
  }
}

interface Line {
  text: string;
  taken?(): void;
  sent?: boolean;
}

/**
 * The lines that are on their way into a turn. For a line, Codex cuts off the message that the model is writing, and
 * keeps nothing of it: so they wait until that message is whole.
 */
class SteeredLines {
  #lines: Line[] = [];
  /** The message that the model is writing. */
  #open?: unknown;

  constructor(private readonly send: (texts: string[]) => void) {}

  add(text: string, taken?: () => void): void {
    this.#lines.push({ text, taken });
    this.#sendWaiting();
  }

  recall(taken: () => void): boolean {
    const at = this.#lines.findIndex((line) => line.taken === taken && !line.sent);
    return at >= 0 && this.#lines.splice(at, 1).length === 1;
  }

  started({ type, id, content }: JsonObject): void {
    if (type === 'agentMessage') this.#open = id;
    if (type !== 'userMessage') return;
    const read = new Set(asObjects(content).map(({ text }) => text));
    const taken = this.#lines.filter(({ sent, text }) => sent && read.has(text));
    this.#lines = this.#lines.filter((line) => !taken.includes(line));
    for (const line of taken) attempt(() => line.taken?.());
  }

  completed({ id }: JsonObject): void {
    if (id === this.#open) this.stepEnded();
  }

  /** The model has ended its step. A message that broke off before never completes. */
  stepEnded(): void {
    this.#open = undefined;
    this.#sendWaiting();
  }

  #sendWaiting(): void {
    const waiting = this.#lines.filter(({ sent }) => !sent);
    if (this.#open !== undefined || waiting.length === 0) return;
    for (const line of waiting) line.sent = true;
    this.send(waiting.map(({ text }) => text));
  }
}

/**
 * What a turn may do by itself; without a scope it only reads. The gate sees every edit, in either mode: it alone knows whose
 * words a file holds, and which folder inside a writable one is spared.
 */
function codexPolicies(scope?: FileScope): JsonObject {
  const policy = (approvalPolicy: string, sandboxPolicy: JsonObject) => {
    return { approvalPolicy, approvalsReviewer: 'user', sandboxPolicy };
  };
  if (!scope) return policy('never', { type: 'readOnly', networkAccess: false });
  const { write, web } = scope;
  if (write === 'all') return policy('untrusted', { type: 'dangerFullAccess' });
  return policy('untrusted', {
    type: 'workspaceWrite',
    writableRoots: write.filter((folder) => isAbsolute(folder)),
    networkAccess: web === 'yes',
    excludeTmpdirEnvVar: true,
    excludeSlashTmp: true,
  });
}
