import { asNumber, asText } from '../../../common/json.ts';
import { textPortion } from '../../../common/portion.ts';
import type { Run, RunItem } from '../../../common/records/run.ts';
import { redactUrls } from '../../../common/redaction/redact-urls.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

export const toOriginNote = 'To my origin';
const answerNote = 'Answer';
const pieceChars = 4000;
/** More than models write in one answer. */
const maxPieces = 250;

/**
 * Keeps a turn's closing words, as the next reader needs them: addresses and paths stay, secrets don't. They stand in
 * pieces, because every item of a run goes to the pages as one event.
 */
export function journalAnswer(
  { runs, secrets, log }: Pick<Services, 'runs' | 'secrets' | 'log'>,
  runId: string,
  text: string,
  visibility: 'posted' | 'internal',
  messageIds: readonly string[] = [],
): void {
  if (!text.trim()) return;
  const pieces = answerPieces(redactUrls(secrets.redact(text)));
  const journal = () => {
    for (const [index, piece] of pieces.entries()) {
      const place = pieces.length > 1 && { part: index + 1, parts: pieces.length };
      const data = { answer: true, text: piece, visibility, ...(messageIds.length > 0 && { messageIds }), ...place };
      runs.item(runId, { kind: 'note', name: answerNote, data });
    }
  };
  guarded(log, 'journaling the final answer failed', journal, { runId });
}

function answerPieces(text: string): string[] {
  const whole = textPortion(text, pieceChars * maxPieces, (left) => `${left} more characters were not kept`);
  return Array.from({ length: Math.ceil(whole.length / pieceChars) }, (_, index) =>
    whole.slice(index * pieceChars, (index + 1) * pieceChars),
  );
}

/** A run's closing words. */
export function answerOf(items: readonly RunItem[]): string | undefined {
  const pieces = items.filter(
    ({ kind, name, data }) => kind === 'note' && name === answerNote && data.answer !== false,
  );
  const inOrder = pieces.toSorted(
    (a, b) => (asNumber(a.data.part) ?? 0) - (asNumber(b.data.part) ?? 0) || a.seq - b.seq,
  );
  return (
    inOrder
      .map(({ data }) => asText(data.text))
      .join('')
      .trim() || undefined
  );
}

/** What a part brings back: its closing words, else its last note to its origin. */
export function partAnswer({ runs }: Pick<Services, 'runs'>, { id }: Pick<Run, 'id'>): string | undefined {
  return answerIn(runs.items(id, { kinds: ['note'] }));
}

export function answerIn(items: readonly RunItem[]): string | undefined {
  const note = items.findLast(({ kind, name }) => kind === 'note' && name === toOriginNote);
  return answerOf(items) ?? (asText(note?.data.text).trim() || undefined);
}
