import { attempt } from '../../../common/attempt.ts';
import { tokensForChars } from '../shared/tokens-for-chars.ts';

export interface WindowCall {
  name: string;
  /** An object, or a text as the model wrote it. */
  args: unknown;
  output: string;
  managed?: boolean;
}

/** What the plans read of an item in an agent's context. */
export interface WindowItem {
  itemId: string;
  /** "message" for a chat line, "tool", "file", "reasoning" and others. */
  kind: string;
  state: 'keep' | 'condensed' | 'hidden';
  /** Part of another item, and counted with it. */
  nested?: boolean;
  runId?: string;
  text?: string;
  call?: WindowCall;
  origin?: { engine: string };
}

export interface PlanEntry {
  itemId: string;
  state: 'condensed' | 'hidden';
  /** The tokens that it frees. */
  saves: number;
  /** What stands in for a condensed item. */
  text?: string;
  reason: string;
}

export function itemTokenEstimate({ nested, text = '', call }: Pick<WindowItem, 'nested' | 'text' | 'call'>): number {
  if (nested) return 0;
  if (!call) return tokensForChars(text.length);
  const args = typeof call.args === 'string' ? call.args : (attempt(() => JSON.stringify(call.args)) ?? '');
  return tokensForChars(args.length + call.output.length);
}

/** An item that holds what a tool or a file gave. */
export function isOutput({ kind }: Pick<WindowItem, 'kind'>): boolean {
  return kind === 'tool' || kind === 'file';
}
