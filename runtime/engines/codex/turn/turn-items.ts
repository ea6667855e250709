import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asObjects, asText } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import type { RpcNotification } from '../../cli/stdio-rpc.ts';
import type { EngineEvent } from '../../contract/engine-event.ts';
import type { EngineResult } from '../../contract/engine-request.ts';
import { ownCallEnd, ownCallOf } from './own-tools.ts';
import type { TranscriptReader } from './transcript-reader.ts';
import type { TurnUsage } from './turn-usage.ts';

interface Message {
  text: string;
  commentary?: boolean;
  completed?: boolean;
}

interface Surroundings {
  emit(event: EngineEvent): void;
  reader: TranscriptReader;
  usage: TurnUsage;
  clock: Clock;
}

const planStatuses = new Map<unknown, 'done' | 'active'>([
  ['completed', 'done'],
  ['inProgress', 'active'],
]);

/** Turns what Codex says and does in one turn into events, and keeps what the result is made of. */
export class TurnItems {
  readonly files: NonNullable<EngineResult['files']> = [];
  compacted = false;
  readonly #messages = new Map<unknown, Message>();
  #compaction?: { at: number; before?: number };
  /** A whole message came last, and the server did not say whether it is the answer. */
  #mayBeAnswer = false;

  constructor(private readonly turn: Surroundings) {}

  take({ method, params }: RpcNotification): void {
    const { emit } = this.turn;
    const [id, delta] = [asText(params.itemId), asText(params.delta)];
    if (method === 'item/started') this.#started(asObject(params.item));
    else if (method === 'item/completed') this.#completed(asObject(params.item));
    else if (method === 'thread/compacted') this.#reportCompaction();
    else if (method === 'item/agentMessage/delta') {
      const message = this.#message(id);
      message.text += delta;
      if (delta && !message.commentary) emit({ type: 'text', delta });
    } else if (method === 'item/reasoning/summaryTextDelta' && delta) emit({ type: 'reasoning', id, delta });
    else if (method === 'item/reasoning/summaryPartAdded' && (asNumber(params.summaryIndex) ?? 0) > 0) {
      emit({ type: 'reasoning', id, delta: '\n\n' });
    } else if (method === 'turn/plan/updated') {
      const steps = asObjects(params.plan).map(({ step, status }) => {
        return { text: asText(step), status: planStatuses.get(status) ?? ('pending' as const) };
      });
      emit({ type: 'plan', steps });
    }
  }

  /** A steered line cuts the message that was being written, which then never completes. */
  answer(isHelper: boolean): string {
    const all = [...this.#messages.values()];
    const said = all.filter(({ commentary }) => !commentary);
    const answers = isHelper && !said.some(({ text }) => text.trim()) ? all : said;
    const whole = answers.filter(({ completed }) => completed);
    return (whole.length > 0 ? whole : answers).flatMap(({ text }) => text || []).join('\n\n');
  }

  #started(item: JsonObject): void {
    const { emit, clock, usage } = this.turn;
    // The model had ended with it, or its next step would come before a line that was steered in.
    if (item.type === 'userMessage' && this.#mayBeAnswer) emit({ type: 'answered' });
    this.#mayBeAnswer = false;
    if (item.type === 'contextCompaction') this.#compaction = { at: clock.now(), before: usage.contextTokens };
    if (item.type === 'agentMessage') this.#message(item.id).commentary = item.phase === 'commentary';
    if (item.type === 'webSearch' && !item.query) emit({ type: 'status', note: 'Searching the web' });
    else this.#startOwnCall(item);
    if (item.type === 'commandExecution' && typeof item.command === 'string') {
      emit({ type: 'status', note: `running ${firstChars(item.command, 60)}` });
    }
  }

  #completed(item: JsonObject): void {
    const { emit } = this.turn;
    if (item.type === 'contextCompaction') this.#reportCompaction();
    else if (item.type === 'agentMessage') this.#completeMessage(item);
    else if (item.type === 'imageGeneration') this.#keepImage(asText(item.result));
    else if (item.type === 'webSearch') this.#startOwnCall(item);
    else if (item.type === 'reasoning') {
      const text = Array.isArray(item.summary) ? item.summary.map(asText).join('\n\n') : '';
      emit({ type: 'reasoning_end', id: asText(item.id), text });
    }
    const call = ownCallOf(item);
    if (call) emit(ownCallEnd(item, call));
  }

  #startOwnCall(item: JsonObject): void {
    const { emit, reader } = this.turn;
    const [call, callId] = [ownCallOf(item), asText(item.id)];
    if (call)
      emit({
        type: 'tool_start',
        callId,
        name: call.name,
        args: call.args,
        own: true,
        ...(item.type === 'webSearch' && { shows: 'outside' }),
        ...reader.nested(callId),
      });
  }

  #completeMessage({ id, text, phase }: JsonObject): void {
    const message = this.#message(id);
    message.commentary ||= phase === 'commentary';
    if (typeof text === 'string') Object.assign(message, { text, completed: true });
    if (message.commentary && message.text.trim()) this.turn.emit({ type: 'commentary', text: message.text });
    if (phase === 'final_answer') this.turn.emit({ type: 'answered' });
    else this.#mayBeAnswer = !message.commentary;
  }

  #keepImage(result: string): void {
    const [head = '', mime = 'image/png', kind = 'png'] = /^data:(image\/(\w+));base64,/.exec(result) ?? [];
    const name = `image-${this.files.length + 1}.${kind}`;
    if (result) this.files.push({ name, mime, dataBase64: result.slice(head.length) });
  }

  /** Codex may tell of one compaction in two ways. */
  #reportCompaction(): void {
    const { emit, clock, usage } = this.turn;
    const begun = this.#compaction;
    if (this.compacted && !begun) return;
    this.compacted = true;
    this.#compaction = undefined;
    emit({ type: 'compacted', before: begun?.before ?? usage.contextTokens, ms: begun && clock.now() - begun.at });
  }

  #message(id: unknown): Message {
    const message = this.#messages.get(id) ?? { text: '' };
    this.#messages.set(id, message);
    return message;
  }
}
