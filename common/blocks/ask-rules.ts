// These read normalised blocks and the stored widgets of to-dos alike, so they trust no field.
import { systemId } from '../ids.ts';
import { isPlainObject, type JsonObject } from '../json.ts';
import type { Task } from '../records/task.ts';
import { oneLine } from '../text/cut-text.ts';
import { askedWords } from './asked-words.ts';

/** Only the runtime sets these, on its own widgets; they are removed from whatever others send. */
const reservedBlockKeys: readonly string[] = ['accessRequestId'];

export const askHintText =
  'An ask says what I need and why: the question as one sentence that stands alone, and what it is about, what I do with the answer and what each option leads to.';

const minQuestionChars = 12;
const minReasonChars = 30;

export function withoutReservedKeys(block: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(block).filter(([key]) => !reservedBlockKeys.includes(key)));
}

export function isImportantAsk(block: JsonObject): boolean {
  return block.important === true || block.priority === 'high';
}

export function hasSecretField({ type, fields }: JsonObject): boolean {
  return (
    type === 'form' && Array.isArray(fields) && fields.some((field) => isPlainObject(field) && field.kind === 'secret')
  );
}

/** Whether the ask goes onto the person's list, rather than being answered in the chat alone. */
export function asksForTodo(block: JsonObject): boolean {
  if (block.todo === false) return false;
  return block.todo === true || isImportantAsk(block) || block.type === 'timer' || hasSecretField(block);
}

/** The hint for an ask that could not be understood on a list, away from its chat. `context` is the text around it. */
export function askHint(block: JsonObject, context?: string): string | undefined {
  if (block.type === 'timer') return undefined;
  const question = askedWords(block);
  const reason = [block.why, context].map(words).filter(Boolean).join(' ');
  const missing = [
    tooShort('question', question, minQuestionChars),
    tooShort('reason and what it is about', reason, minReasonChars),
  ].filter(Boolean);
  return missing.length > 0 ? [askHintText, ...missing].join(' ') : undefined;
}

function tooShort(what: string, text: string, min: number): string | undefined {
  if (text.length >= min) return undefined;
  return text ? `Too short as the ${what}: "${text}" (at least ${min} characters).` : `The ${what} is missing.`;
}

export function isAccessRequestTodo({ createdBy, widget }: Pick<Task, 'createdBy' | 'widget'>): boolean {
  return createdBy === systemId && reservedBlockKeys.some((key) => typeof widget?.[key] === 'string' && widget[key]);
}

function words(value: unknown): string {
  return typeof value === 'string' ? oneLine(value) : '';
}
