import { mebibyte } from '../../../common/sizes.ts';
import { LineSplitter } from '../../../common/text/line-splitter.ts';
import { bodyChunks, parseModelJson, readModelJson, responseTooLarge } from './read-body.ts';

const maxEventChars = mebibyte;

interface SseEvent {
  event?: string;
  /** Parsed JSON, or the text "[DONE]". */
  data: unknown;
}

/**
 * The events of a server-sent stream. What follows the last blank line is an unfinished event and is dropped. An answer
 * in one piece of JSON, as some providers send an error with status 200, is one event.
 */
export async function* sseEvents(response: Response, limit = 32 * mebibyte): AsyncGenerator<SseEvent> {
  if (response.headers.get('content-type')?.startsWith('application/json')) {
    yield { data: await readModelJson(response, limit) };
    return;
  }
  const decoder = new TextDecoder();
  const lines = new LineSplitter();
  let event: string | undefined;
  let data: string[] = [];
  let eventChars = 0;
  for await (const chunk of bodyChunks(response, limit)) {
    for (const line of lines.take(decoder.decode(chunk, { stream: true }))) {
      eventChars += line.length + 1;
      if (line.startsWith('data:')) data.push(line.slice(line[5] === ' ' ? 6 : 5));
      else if (line.startsWith('event:')) event = line.slice(6).trim();
      if (line) continue;

      const text = data.join('\n');
      if (data.length > 0) yield { event, data: text === '[DONE]' ? text : parseModelJson(text) };
      event = undefined;
      data = [];
      eventChars = 0;
    }
    if (eventChars + lines.unfinished.length > maxEventChars) throw responseTooLarge();
  }
}
