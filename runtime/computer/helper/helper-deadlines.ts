import type { HandsOp } from '../../../common/desktop/hands.ts';
import { secondMs } from '../../../common/time/durations.ts';

const usualMs = 15 * secondMs;
const longer: Partial<Record<HandsOp, number>> = {
  screenshot: 30 * secondMs,
  ocr: 60 * secondMs,
  tree: 30 * secondMs,
  find: 30 * secondMs,
  act: 30 * secondMs,
};

/** A busy PC plays an input more slowly than planned. */
export function deadlineOf(op: HandsOp, inputMs: number): number {
  return (longer[op] ?? usualMs) + 2 * inputMs;
}
