import { type MessagePart, splitMessageParts } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import { boundedCache } from '../../../../../data/bounded-cache.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { closeOpenMarks } from './close-open-marks.ts';

const partsOfFinalBody = boundedCache(300, (body) => splitMessageParts(body));

/** Parts that equal those shown before keep their identity, so that they do not render again while text streams in. */
export function messageParts(
  line: Pick<Line, 'body' | 'kind' | 'state'>,
  before: readonly MessagePart[],
): MessagePart[] {
  const body = line.kind === 'answer' ? line.body.replaceAll('\n', '  \n') : line.body;
  const parts = line.state === 'streaming' ? streamingParts(body) : partsOfFinalBody(body);
  return parts.map((part, index) => {
    const shown = before[index];
    return shown && JSON.stringify(shown) === JSON.stringify(part) ? shown : part;
  });
}

function streamingParts(body: string): MessagePart[] {
  const parts = splitMessageParts(body, { streaming: true });
  const last = parts.at(-1);
  return last?.kind === 'markdown' ? parts.with(-1, { ...last, text: closeOpenMarks(last.text) }) : parts;
}
