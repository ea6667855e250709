import { LineSplitter } from '../../../../common/text/line-splitter.ts';

interface SseEvent {
  event: string;
  data: string;
}

/** Reads one stream of server-sent events. Whoever feeds it bounds the stream. */
export class SseParser {
  /** Of the latest event that arrived whole: a broken stream is taken up after it. */
  lastEventId?: string;
  /** Milliseconds that the server wants between two connections. */
  retry?: number;

  readonly #lines = new LineSplitter();
  #event = '';
  #data: string[] = [];
  #id?: string;

  /** The events that this piece of text completes. */
  push(text: string): SseEvent[] {
    return this.#lines.take(text).flatMap((line) => this.#read(line) ?? []);
  }

  /** Gives what there is of an event that the stream's end cut off. */
  end(): SseEvent[] {
    const { lastEventId } = this;
    const events = this.push('\n\n');
    this.lastEventId = lastEventId;
    return events;
  }

  #read(line: string): SseEvent | undefined {
    if (!line) return this.#dispatch();
    const colon = line.indexOf(':');
    const name = colon < 0 ? line : line.slice(0, colon);
    const value = colon < 0 ? '' : line.slice(line[colon + 1] === ' ' ? colon + 2 : colon + 1);
    if (name === 'data') this.#data.push(value);
    else if (name === 'event') this.#event = value;
    else if (name === 'id' && !value.includes('\0')) this.#id = value;
    else if (name === 'retry' && /^\d+$/.test(value)) this.retry = Number(value);
    return undefined;
  }

  #dispatch(): SseEvent | undefined {
    const event = { event: this.#event || 'message', data: this.#data.join('\n') };
    const hasData = this.#data.length > 0;
    this.lastEventId = this.#id;
    this.#event = '';
    this.#data = [];
    return hasData ? event : undefined;
  }
}
