import { lazyView } from '../../controls/lazy.tsx';
import type { Cell } from '../../frame/header/cells.ts';
import { feedbackAvailable } from '../feedback-receiver.ts';

/** Many builds have no receiver for feedback, and never fetch it. */
export const LazyFeedbackKey = lazyView(async () => (await import('./feedback-key.tsx')).FeedbackKey);

/** The key in a phone's header. */
export function feedbackCells(): Cell[] {
  return feedbackAvailable() ? [{ id: 'feedback', slot: <LazyFeedbackKey iconSize={20} /> }] : [];
}
