import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { attempt } from '../../../../common/attempt.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { ProcessLease } from '../../../../machine/processes/process-lease.ts';
import { emitEvent } from '../../contract/engine-event.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { type ClaudeOptions, graceMs } from '../claude-cli.ts';
import { interruptWaitMs, readOutput } from '../claude-process.ts';
import { cliModelName } from '../command-line.ts';
import { controlRequest, interruptRequest, textBlock, userLine, writeLine } from '../input-lines.ts';
import type { ClaudePermissions } from '../permissions/claude-permissions.ts';
import { permissionResponder } from '../permissions/permission-responder.ts';
import { ClaudeStreamParser } from '../stream/stream-parser.ts';
import { LeftProcess } from './left-process.ts';
import { answerPrompt, isCheckSet, promptCheck } from './prompt-check.ts';

export interface QueuedLine {
  text: string;
  taken?(): void;
}

export interface TurnPlan {
  content: JsonObject[];
  /** Reports the session as soon as Claude Code names it. */
  isNewSession: boolean;
  permissions?: ClaudePermissions;
}

export interface TurnOutcome {
  parser: ClaudeStreamParser;
  /** At least one line was read. */
  started: boolean;
  broken: boolean;
  /** Claude Code could not reach the runtime's tools. */
  withoutTools: boolean;
  /** The process ended while it was at work again after a result. */
  cutShort: boolean;
  /** The turn was stopped while it only waited for its commands: its answer was there. */
  answered: boolean;
  /** What runs on in the process, which is therefore not over. */
  left?: LeftProcess;
  /** After any switch. */
  model: string;
  exited: Promise<unknown>;
}

/**
 * One turn on a process of its own, from its first line to the result after which the model has nothing left to do. What it
 * runs in the background may stay, and the process with it.
 */
export class LiveTurn {
  readonly #parser: ClaudeStreamParser;
  readonly #steered = new SteeredLines();
  readonly #over = new AbortController();
  #model: string;
  #effort: Effort;
  #switch?: { id: string; model: string; effort: Effort; afterCalls: number };
  #results = 0;
  /** Claude Code has begun nothing new since its last result. */
  #resting = false;
  #started = false;
  #withoutTools = false;
  readonly #backgroundWaits = { waits: 0, durationMs: 0, since: 0 };

  constructor(
    private readonly options: ClaudeOptions,
    private readonly request: EngineRequest,
    private readonly lease: ProcessLease,
  ) {
    this.#parser = new ClaudeStreamParser((event) => emitEvent(request, event), options.clock, request.mask);
    this.#model = request.model;
    this.#effort = request.effort;
  }

  async run({ content, isNewSession, permissions }: TurnPlan, queued: QueuedLine[]): Promise<TurnOutcome> {
    const { request, lease } = this;
    const over = this.#over.signal;
    const first = userLine([...content, ...queued.map(({ text }) => textBlock(text))]);
    for (const { taken } of queued) this.#steered.inFirstLine(taken);
    const questionsEnd = AbortSignal.any([request.signal, over]);
    const isQuestion =
      permissions && permissionResponder((line) => this.#write(line), permissions.answer, questionsEnd);
    let unreported = isNewSession;
    let left: LeftProcess | undefined;
    const onLine = (line: JsonObject) => {
      if (left) return left.take(line);
      if (over.aborted || isQuestion?.(line) || isCheckSet(line)) return;
      const answer = answerPrompt(line, true);
      if (answer) {
        this.#write(answer);
        return;
      }
      this.#take(line);
      if (over.aborted && this.#leavesCommands) {
        left = new LeftProcess(lease, this.#parser.state.background, request.mask);
      }
      const ref = this.#parser.state.sessionId;
      if (unreported && ref) emitEvent(request, { type: 'session', ref, generation: 1 });
      unreported &&= !ref;
    };
    // The first line comes back as a replay, with its pictures.
    const output = readOutput(lease, onLine, 4 * mebibyte + 2 * JSON.stringify(first).length);
    let answered = false;
    const interrupt = () => {
      answered = this.#resting && !this.#steered.anyOpen && !this.#parser.state.isError;
      if (answered) return this.#over.abort();
      this.#write(interruptRequest);
      unrefTimers.set(() => this.#over.abort(), interruptWaitMs);
    };
    request.signal.addEventListener('abort', interrupt);
    if (request.mayLeaveCommands) this.#write(promptCheck);
    this.#write(first);
    const broken = await Promise.race([output, once(over, 'abort').then(() => undefined)]);
    request.signal.removeEventListener('abort', interrupt);
    if (!left) this.#close(broken);

    const outcome = {
      parser: this.#parser,
      started: this.#started,
      withoutTools: this.#withoutTools,
      cutShort: !this.#resting,
      answered,
      left,
    };
    return { ...outcome, broken: broken === true, model: this.#model, exited: lease.exited };
  }

  steer(text: string, taken?: () => void): boolean {
    const uuid = randomUUID();
    if (this.request.signal.aborted || !this.#write(userLine([textBlock(text)], uuid))) return false;
    this.#steered.sent(uuid, taken);
    return true;
  }

  /** Claude Code takes the effort only at its start. */
  setModel(model: string, effort: Effort, hasEfforts: boolean): boolean {
    const id = `set_model_${randomUUID().slice(0, 8)}`;
    if (hasEfforts && effort !== this.#effort) return false;
    if (!this.#write(controlRequest(id, { subtype: 'set_model', model: cliModelName(model) }))) return false;
    this.#switch = { id, model, effort, afterCalls: this.#parser.state.modelCalls };
    return true;
  }

  #take(line: JsonObject): void {
    const { state } = this.#parser;
    const callsBefore = state.modelCalls;
    if (callsBefore === 0 && isNoAnswer(line)) return;
    const { request_id, subtype } = asObject(line.response);
    this.#started = true;
    if (subtype === 'error' && request_id === this.#switch?.id) this.#switch = undefined;
    this.#steered.see(line);
    this.#parser.push(line);
    if (state.modelCalls > callsBefore) this.#modelCallStarted();
    if (line.subtype === 'init') this.#goesOn();
    if (line.type === 'result') {
      this.#results++;
      this.#resting = true;
    }
    this.#timeBackground(line.type === 'result' && !state.isError);
    this.#withoutTools ||= asObjects(line.mcp_servers).some(
      ({ status }) => status === 'failed' || status === 'needs-auth',
    );
    if (this.#withoutTools) this.#over.abort();
    else if (this.#resting && (line.type === 'result' || line.type === 'command_lifecycle')) this.#endIfDone();
  }

  #modelCallStarted(): void {
    const { modelCalls, requestModel } = this.#parser.state;
    const asked = this.#switch;
    this.#goesOn();
    this.#steered.modelCallStarted();
    if (!asked || modelCalls <= asked.afterCalls || requestModel !== asked.model.replace(/-1m$/, '')) return;
    [this.#switch, this.#model, this.#effort] = [undefined, asked.model, asked.effort];
    emitEvent(this.request, { type: 'model', model: asked.model, effort: asked.effort });
  }

  /** After a result: whatever set it to work again, what it has said so far is a whole answer. */
  #goesOn(): void {
    if (this.#resting) emitEvent(this.request, { type: 'answered' });
    this.#resting = false;
  }

  /** It has answered all lines, and only commands run on. */
  get #leavesCommands(): boolean {
    const { isError, background } = this.#parser.state;
    const { mayLeaveCommands, signal } = this.request;
    return !!mayLeaveCommands && !signal.aborted && this.#resting && !isError && background.size > 0;
  }

  /** The input stays open for a steered line that is still to run: its permission requests are answered there. */
  #endIfDone(): void {
    const { isError, background } = this.#parser.state;
    const steered = this.#steered;
    const isAnswered = steered.reportsLifecycle ? !steered.anyOpen : this.#results > steered.count;
    if (isError || this.request.signal.aborted) this.#over.abort();
    else if (background.size > 0 && !(isAnswered && this.#leavesCommands)) return;
    else if (isAnswered) this.#over.abort();
    else if (!steered.reportsLifecycle) this.lease.child.stdin?.end();
  }

  #timeBackground(atResult: boolean, ends = false): void {
    const time = this.#backgroundWaits;
    const isWaiting = !ends && this.#parser.state.background.size > 0;
    if (isWaiting && atResult && !time.since)
      Object.assign(time, { waits: time.waits + 1, since: this.options.clock.now() });
    else if (!isWaiting && time.since) {
      Object.assign(time, { durationMs: time.durationMs + this.options.clock.now() - time.since, since: 0 });
    }
  }

  #close(broken: boolean | undefined): void {
    const { lease, options } = this;
    // Left to itself, Claude Code would finish its work, unseen and paid for.
    const isBusy = !this.#resting || this.#steered.anyOpen || this.#parser.state.background.size > 0;
    if (isBusy) writeLine(lease, interruptRequest);
    this.#over.abort();
    lease.child.stdin?.end();
    void lease.releaseAfter(isBusy ? interruptWaitMs : graceMs);

    this.#timeBackground(false, true);
    const { waits, durationMs } = this.#backgroundWaits;
    const about = { interrupted: this.request.signal.aborted, streamEnded: broken !== undefined };
    const count = this.#steered.neverReplayed;
    if (waits > 0) options.lifecycle('claude background wait after result', { durationMs, waits, ...about });
    if (count > 0) options.lifecycle('claude steered lines never replayed', { count, ...about });
  }

  #write(line: JsonObject): boolean {
    return !this.#over.signal.aborted && writeLine(this.lease, line);
  }
}

/** Claude Code first tells a resumed session what became of its commands, and gives a result for that. */
function isNoAnswer({ type, num_turns, is_error }: JsonObject): boolean {
  return type === 'result' && num_turns === 0 && is_error !== true;
}

/** Follows the lines that were steered into a turn until the model has read them and Claude Code is done with them. */
class SteeredLines {
  count = 0;
  /** By uuid, until Claude Code replays the line. */
  readonly #unread = new Map<string, (() => void) | undefined>();
  /** These are in the input of the next model call. */
  readonly #due: ((() => void) | undefined)[] = [];
  readonly #open = new Set<string>();
  /** Older versions do not say when they are done with a line. */
  reportsLifecycle = false;

  get anyOpen(): boolean {
    return this.#open.size > 0;
  }

  get neverReplayed(): number {
    return this.#unread.size;
  }

  sent(uuid: string, taken?: () => void): void {
    this.count++;
    this.#unread.set(uuid, taken);
    this.#open.add(uuid);
  }

  inFirstLine(taken?: () => void): void {
    this.#due.push(taken);
  }

  see(line: JsonObject): void {
    const uuid = asText(line.uuid);
    if (line.type === 'user' && line.isReplay === true && this.#unread.has(uuid)) {
      this.#due.push(this.#unread.get(uuid));
      this.#unread.delete(uuid);
    } else if (line.type === 'command_lifecycle') {
      if (line.state !== 'queued' && line.state !== 'started') this.#open.delete(asText(line.command_uuid));
    }
    const says = Array.isArray(line.capabilities) && line.capabilities.includes('msg_lifecycle_v1');
    if (says || line.type === 'command_lifecycle') this.reportsLifecycle = true;
  }

  modelCallStarted(): void {
    for (const taken of this.#due.splice(0)) attempt(() => taken?.());
  }
}
