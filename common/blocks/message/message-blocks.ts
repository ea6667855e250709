// What the runtime reads out of a finished message.
import { asksForTodo } from '../ask-rules.ts';
import type { AskBlock, BlockWarning, UiBlock } from '../block.ts';
import { isAskBlock } from '../catalog/block-catalog.ts';
import type { AppAttrs } from './app-attrs.ts';
import { type AppPart, type MessagePart, splitMessageParts } from './split-message-parts.ts';

export interface IndexedBlock {
  index: number;
  block: UiBlock;
  warnings: readonly BlockWarning[];
}

/** The ui blocks that can be used. */
export function uiBlocksOf(text: string): IndexedBlock[] {
  return splitMessageParts(text).flatMap((part) =>
    part.kind === 'ui' && part.result.ok
      ? { index: part.index, block: part.result.block, warnings: part.result.warnings }
      : [],
  );
}

/** An ask that makes no to-do, so only its chat shows that somebody waits. */
export function askInChat(text: string): AskBlock | undefined {
  const blocks = text.includes('```') ? uiBlocksOf(text) : [];
  return blocks
    .map(({ block }) => block)
    .filter(isAskBlock)
    .find((ask) => !asksForTodo(ask));
}

/** Whether a to-do of its own tells of the message. */
export function makesTodo(text: string): boolean {
  if (!text.includes('```')) return false;
  return (
    appTodoBlocks(text).length > 0 || uiBlocksOf(text).some(({ block }) => isAskBlock(block) && asksForTodo(block))
  );
}

export function uiBlockAt(text: string, index: number): UiBlock | undefined {
  return uiBlocksOf(text).find((part) => part.index === index)?.block;
}

export function appBlocks(text: string): { index: number; attrs: AppAttrs }[] {
  return usableApps(text).map(({ index, attrs }) => ({ index, attrs }));
}

export function appTodoBlocks(text: string): { index: number; attrs: AppAttrs }[] {
  return appBlocks(text).filter(({ attrs }) => attrs.todo);
}

export function appBlockHtml(text: string, index: number): string | undefined {
  return usableApps(text).find((app) => app.index === index)?.html;
}

/** The prose and code of a message, without its blocks, diagrams and mini-apps. */
export function textWithoutBlocks(text: string): string {
  return splitMessageParts(text).map(plainTextOf).filter(Boolean).join('\n\n');
}

function plainTextOf(part: MessagePart): string {
  if (part.kind === 'code') return `\`\`\`${part.lang}\n${part.text}\n\`\`\``;
  return part.kind === 'markdown' ? part.text.trim() : '';
}

function usableApps(text: string): AppPart[] {
  return splitMessageParts(text).flatMap((part) => (part.kind === 'app' && !part.error ? part : []));
}
