import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import type { JsonObject } from '../../common/json.ts';
import { type ModelRequest, tokensOf } from './model-request.ts';
import { refuse, sendJson } from './refuse.ts';
import type { ChatManner } from './services/service.ts';
import type { Pace, Step, StopReason, Usage } from './steps.ts';
import type { AnswerWriter, Part, Wire } from './wires/wire.ts';

const defaultPieceLength = 16;

type FullStep = Exclude<Step, string>;

/** Plays the steps of one reply. Nothing is sent before the first step that says something, so a refusal may wait. */
export class Answer {
  readonly #steps: FullStep[];
  readonly #streams: boolean;
  #opened?: AnswerWriter;
  #calls = 0;

  constructor(
    private readonly id: string,
    private readonly wire: Wire,
    private readonly request: ModelRequest,
    private readonly response: ServerResponse,
    steps: Step[],
    private readonly manner: ChatManner = {},
  ) {
    this.#steps = steps.map((step) => (typeof step === 'string' ? { text: step } : step));
    const first = this.#steps.findIndex((step) => 'reasoning' in step || 'text' in step || 'tool' in step);
    const spoken = this.#steps[first];
    if (spoken && !('reasoning' in spoken) && manner.thinks?.(request.body)) {
      this.#steps.splice(first, 0, { reasoning: 'Let me think.' });
    }
    this.#streams = request.body.stream === true || request.path.endsWith(':streamGenerateContent');
  }

  async play(): Promise<void> {
    const { response, request } = this;
    let stop: StopReason | undefined;
    for (const step of this.#steps) {
      if (response.destroyed) return;
      if ('text' in step) await this.#say({ kind: 'text' }, step.text, step);
      else if ('reasoning' in step) await this.#say({ kind: 'reasoning' }, step.reasoning);
      else if ('tool' in step) await this.#say(this.#callPart(step), argsText(step.args));
      else if ('custom' in step) await this.#say(this.#callPart({ ...step, tool: step.custom }, true), step.input);
      else if ('stop' in step) stop = step.stop;
      else if ('wait' in step) await Promise.race([step.wait, request.closed]);
      else if ('raw' in step) this.#writeRaw(step.raw);
      else if ('hang' in step) return request.closed;
      else if ('cut' in step) return this.#cut(step.cut);
      else if ('streamError' in step) {
        if (!this.#streams) return refuse(response, this.wire, { status: 500 });
        this.#writer().fail(step.streamError);
        return this.#cut('end');
      } else if (!('usage' in step)) return refuse(response, this.wire, step);
    }
    const whole = this.#writer().end(stop);
    if (this.#streams) response.end();
    else sendJson(response, 200, whole);
  }

  async #say(part: Part, whole: string, pace: Pace = {}): Promise<void> {
    const { response } = this;
    const { pieceLength = defaultPieceLength, paceMs, pause } = pace;
    const pausesAt = pause ? whole.indexOf(pause.after) + pause.after.length : Infinity;
    const writer = this.#writer();
    const characters = Array.from(whole);
    writer.open(part);
    for (let from = 0; from < characters.length && !response.destroyed; from += pieceLength) {
      writer.delta(characters.slice(from, from + pieceLength).join(''));
      if (paceMs) await sleep(paceMs);
      if (from < pausesAt && pausesAt <= from + pieceLength) await Promise.race([pause?.wait, this.request.closed]);
      if (response.writableNeedDrain) await Promise.race([once(response, 'drain'), this.request.closed]);
    }
    writer.close(whole);
  }

  #callPart({ tool, id, namespace }: { tool: string; id?: string; namespace?: string }, custom = false): Part {
    const count = `${this.id}_${++this.#calls}`;
    return {
      kind: 'call',
      custom,
      namespace,
      id: id ?? this.manner.callId?.(count) ?? `call_${count}`,
      name: tool.replaceAll('.', '__'),
    };
  }

  #cut(how: 'reset' | 'end'): void {
    const { response } = this;
    if (how === 'end') response.end();
    else if (!response.headersSent) response.destroy();
    // What was written leaves first, so that the client sees the same stream each time.
    else response.write(':\n', () => response.socket?.end());
  }

  #writeRaw(text: string): void {
    this.#writer();
    this.response.write(text);
  }

  #writer(): AnswerWriter {
    if (this.#opened) return this.#opened;
    const { id, response, manner } = this;
    const { body } = this.request;
    const { wholeCalls, countsUnasked, opening, dress } = manner;
    if (this.#streams) {
      response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
      if (opening) response.write(opening);
    }
    const send = (data: JsonObject | '[DONE]') =>
      this.#streams && response.write(eventText(dress && data !== '[DONE]' ? dress(data, body) : data));
    return (this.#opened = this.wire.writer({ id, body, usage: this.#usage(), wholeCalls, countsUnasked, send }));
  }

  #usage(): Usage {
    const scripted = this.#steps.find((step) => 'usage' in step);
    const said = this.#steps.map((step) => ('text' in step ? step.text : 'tool' in step ? argsText(step.args) : ''));
    return scripted?.usage ?? { input: tokensOf(this.request.raw), output: tokensOf(said.join('')) };
  }
}

function argsText(args: JsonObject | string = {}): string {
  return typeof args === 'string' ? args : JSON.stringify(args);
}

function eventText(data: JsonObject | '[DONE]'): string {
  if (data === '[DONE]') return `data: ${data}\n\n`;
  return `${data.type ? `event: ${data.type}\n` : ''}data: ${JSON.stringify(data)}\n\n`;
}
