import { blockId } from '../../../../../common/blocks/block.ts';
import { SignalMap } from '../../../data/signal-map.ts';

export type AnswerTarget = { kind: 'block'; messageId: string; blockIndex: number } | { kind: 'task'; taskId: string };

/** The receipts of answered asks, by answer key. */
export const receipts = new SignalMap<string>();

export function answerKey(target: AnswerTarget): string {
  return target.kind === 'task' ? `task_${target.taskId}` : blockId(target.messageId, target.blockIndex);
}

export function markAnswered(target: AnswerTarget, summary: string): void {
  receipts.set(answerKey(target), summary);
}

/** A repeating ask shows its receipt for a moment, and then asks for the next time. */
export function markAnsweredOnce(target: AnswerTarget, summary: string): void {
  markAnswered(target, summary);
  setTimeout(() => receipts.delete(answerKey(target)), 1500);
}
