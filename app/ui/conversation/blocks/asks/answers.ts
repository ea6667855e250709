import { useEffect } from 'preact/hooks';
import { answerText, summaryLine } from '../../../../../common/blocks/answers/answer-text.ts';
import { hasSecretField } from '../../../../../common/blocks/ask-rules.ts';
import type { AskBlock } from '../../../../../common/blocks/block.ts';
import { blockId } from '../../../../../common/blocks/block.ts';
import { newId } from '../../../../../common/ids.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { asObject, asText } from '../../../../../common/json.ts';
import { SignalMap } from '../../../data/signal-map.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

export type AnswerTarget = { kind: 'block'; messageId: string; blockIndex: number } | { kind: 'task'; taskId: string };

/** The receipts of answered asks, by answer key. */
const marks = new SignalMap<string>();
const checked = new Set<string>();

export function answerKey(target: AnswerTarget): string {
  return target.kind === 'task' ? `task_${target.taskId}` : blockId(target.messageId, target.blockIndex);
}

export function markAnswered(target: AnswerTarget, summary: string): void {
  marks.set(answerKey(target), summary);
}

/** The runtime is asked once about a block, as soon as its message is `stored`. */
export function useAnsweredSummary(target: AnswerTarget, stored: boolean): string | undefined {
  const key = answerKey(target);
  useEffect(() => {
    if (!stored || target.kind !== 'block') return undefined;
    const check = () => void checkBlock(target).catch(() => checked.delete(key));
    check();
    return rpc.onOpen(check);
  }, [key, stored]);
  return marks.get(key);
}

async function checkBlock(target: AnswerTarget & { kind: 'block' }): Promise<void> {
  if (checked.has(answerKey(target))) return;
  checked.add(answerKey(target));
  const { state } = await rpc.call('blocks.state', { messageId: target.messageId, blockIndex: target.blockIndex });
  const { answered, answer, summary } = asObject(state);
  if (answered === true || answer !== undefined) markAnswered(target, asText(summary) || 'Answered');
}

export async function sendAnswer(target: AnswerTarget, answer: JsonObject): Promise<void> {
  const clientId = newId('ans');
  if (target.kind === 'task') await rpc.call('tasks.finish', { id: target.taskId, answer, clientId });
  else
    await rpc.call('blocks.answer', { messageId: target.messageId, blockIndex: target.blockIndex, answer, clientId });
}

export async function snoozeAnswer(target: AnswerTarget, until: number): Promise<void> {
  const todo =
    target.kind === 'task' ? { id: target.taskId } : { messageId: target.messageId, blockIndex: target.blockIndex };
  await rpc.call('todos.snooze', { ...todo, until });
}

/** In the words that the agent gets, but without anything that was typed as a secret. */
export function answerSummary(block: AskBlock, answer: JsonObject): string {
  return hasSecretField(block) ? 'Sent' : summaryLine(answerText(block, answer));
}

/** An ask that is no to-do has nothing else that remembers its answer. The answer is sent, so a failure here is let go. */
export async function keepReceipt(target: AnswerTarget, summary: string): Promise<void> {
  if (target.kind !== 'block') return;
  const { messageId, blockIndex } = target;
  await rpc.call('blocks.state', { messageId, blockIndex, state: { answered: true, summary } }).catch(() => {});
}
