import { baseType } from '../../../../common/media/mime-type.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { bodyChunks } from '../../../models/http/read-body.ts';
import { McpTransportError } from '../mcp-errors.ts';
import { BrokenConnection } from './network-failure.ts';

const maxAnswerBytes = 16 * mebibyte;

export function mediaType(answer: Response): string {
  return baseType(answer.headers.get('content-type') ?? '');
}

/** The body, piece by piece. `sent`: the request may have had an effect. */
export async function* answerText(answer: Response, sent: boolean): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let size = 0;
  try {
    for await (const chunk of bodyChunks(answer, Number.POSITIVE_INFINITY)) {
      if ((size += chunk.byteLength) > maxAnswerBytes) break;
      yield decoder.decode(chunk, { stream: true });
    }
  } catch (cause) {
    throw new BrokenConnection(sent, { cause });
  }
  if (size > maxAnswerBytes) throw new McpTransportError("The app's answer is too large.", { sent });
  yield decoder.decode();
}
