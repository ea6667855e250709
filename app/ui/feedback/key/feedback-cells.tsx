import type { Cell } from '../../frame/header/cells.ts';
import { feedbackAvailable } from '../feedback-receiver.ts';
import { FeedbackKey } from './feedback-key.tsx';

/** The key in a phone's header. */
export function feedbackCells(): Cell[] {
  return feedbackAvailable() ? [{ id: 'feedback', slot: <FeedbackKey iconSize={20} /> }] : [];
}
