// An attempt that follows an unfinished one is handed much of the same input again.
import type { InputItem } from '../../engines/contract/engine-request.ts';
import { isResumed } from '../input/earlier-attempts.ts';
import { type ContextItem, isLive, isOwnWork } from '../ledger/context-item.ts';
import type { Piece } from '../ledger/record/input-pieces.ts';
import type { Turn } from '../run/turn.ts';
import type { AttemptContext } from './attempt-context.ts';

export const goOnNote =
  'My last attempt at this turn broke off. What I called in it, and said beside that, stands above. A call with a result has happened, and I make none of those again. One without a result may have happened or not: I look how things stand there before I go on. Only an answer that I had begun at its end reached nobody: I write it again, whole.';

const goOn: Piece = { kind: 'message', text: goOnNote, opens: 'part' };

/** Takes what the model never got to answer out of the ledger, where this attempt brings it anew. */
export function dropUnanswered(context: AttemptContext): void {
  const unanswered = context.store.shownSince(isOwnWork);
  const pieces = [goOn, ...context.input.flatMap((part) => part.pieces)];
  const repeated = unanswered.filter((item) => pieces.some((piece) => isSame(context, item, piece)));
  if (repeated.length > 0) context.store.remove([...repeated, ...unanswered.filter(isLive)]);
}

/** The input without what an earlier attempt of this turn, or one of the cut runs, has read and worked on. */
export function unrecordedInput(context: AttemptContext, cutRuns: readonly string[] = []): AttemptContext['input'] {
  const { store, turn } = context;
  if (cutRuns.length === 0 && store.head().runId !== turn.runId) return context.input;
  const earlier = store.shown().filter(({ runId = '' }) => runId === turn.runId || cutRuns.includes(runId));
  if (!earlier.some(isOwnWork)) return context.input;
  const isKnown = (piece: Piece) => earlier.some((known) => isSame(context, known, piece));
  // A fold may have hidden the first lines alone. Brought again without those behind them, they would pass for the newest.
  const lines = context.input.flatMap(({ pieces }) => pieces).filter(({ ref }) => ref);
  const again = lines.slice(lines.findIndex((piece) => !isKnown(piece)));
  const comesAgain = lines.every(isKnown) ? () => false : (piece: Piece) => again.includes(piece);
  const fresh = context.input.flatMap(({ item, pieces }) => {
    const rest = pieces.filter((piece) => comesAgain(piece) || !isKnown(piece));
    const text = rest.map((piece) => piece.text).join('');
    // The history has no pictures and no sound, so those are handed over again.
    if (item.type === 'image' || item.type === 'audio') return { item, pieces };
    const opened = rest.map((piece, index): Piece => (index === 0 ? { ...piece, opens: 'part' } : piece));
    return text.trim() ? { item: { type: 'text', text } satisfies InputItem, pieces: opened } : [];
  });
  return [{ item: { type: 'text', text: goOnNote }, pieces: [goOn] }, ...fresh];
}

/** The runs that a failure or the end of the app cut off before this turn, which takes their work up again. */
export function cutRunsOf({ work, unfinishedBefore }: Turn): string[] {
  return !work.split && isResumed(work) ? unfinishedBefore.map(({ id }) => id) : [];
}

function isSame({ services, store }: AttemptContext, item: ContextItem, { ref, text }: Piece): boolean {
  return item.ref === ref && store.wording(item.itemId).text?.trim() === services.secrets.redact(text).trim();
}
