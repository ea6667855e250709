import { signal } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { registerLayer } from './layers.ts';

interface Question {
  title: string;
  body?: string;
  note?: string;
  /** What else there is to know or do before the answer, which doesn't wait for it. */
  beside?: ComponentChildren;
  /** Somebody else's words, shown as they are. */
  given?: string;
  choices?: { value: string; label: string; hint?: string }[];
  choice?: string;
  /** Each may be ticked besides. */
  checks?: { value: string; label: string; hint?: string }[];
  field?: { label: string; value: string; maxChars: number; allowEmpty?: boolean; onPasted?(words: string): void };
  confirmLabel: string;
  /** The safe answer is Cancel. */
  careful?: boolean;
  danger?: boolean;
}

interface Answer {
  text: string;
  checked: string[];
  /** The person came to the end of the words that were shown to them. */
  isRead: boolean;
}

export interface AskRequest extends Question {
  resolve(answer: Answer | undefined): void;
}

type Asked<Fields extends keyof Question> = Pick<Question, 'title' | Fields> & { confirmLabel?: string };

export const askRequest = signal<AskRequest | undefined>(undefined);

registerLayer({ open: () => askRequest.peek() !== undefined, close: () => answerAsk(undefined) });

export async function confirmDialog({
  confirmLabel = 'Confirm',
  ...question
}: Asked<'body' | 'note' | 'danger' | 'careful'>): Promise<boolean> {
  return (await ask({ ...question, confirmLabel })) !== undefined;
}

/** Whether the person has read all that they were given; nothing when cancelled. */
export async function confirmGiven({
  confirmLabel = 'Confirm',
  ...question
}: Asked<'given' | 'note'>): Promise<boolean | undefined> {
  return (await ask({ ...question, confirmLabel }))?.isRead;
}

/** The values that were ticked; nothing when cancelled. */
export async function confirmWithChecks({
  confirmLabel = 'Confirm',
  ...question
}: Asked<'body' | 'note' | 'beside' | 'checks' | 'danger'>): Promise<string[] | undefined> {
  return (await ask({ ...question, confirmLabel }))?.checked;
}

/** The text, trimmed; nothing when cancelled, and when empty unless that is allowed. */
export async function askText({
  title,
  label,
  maxChars,
  value = '',
  confirmLabel = 'Save',
  allowEmpty,
  onPasted,
}: Asked<never> & Partial<NonNullable<Question['field']>> & { label: string; maxChars: number }): Promise<
  string | undefined
> {
  const text = (
    await ask({ title, field: { label, maxChars, value, allowEmpty, onPasted }, confirmLabel })
  )?.text.trim();
  return allowEmpty ? text : text || undefined;
}

export async function askChoice({
  value,
  confirmLabel = 'Confirm',
  ...question
}: Asked<'body' | 'note' | 'choices' | 'danger'> & { value?: string }): Promise<string | undefined> {
  return (await ask({ ...question, choice: value, confirmLabel }))?.text;
}

export function answerAsk(answer: Answer | undefined): void {
  askRequest.peek()?.resolve(answer);
  askRequest.value = undefined;
}

/** A question that is still open counts as cancelled. */
function ask(question: Question): Promise<Answer | undefined> {
  answerAsk(undefined);
  return new Promise((resolve) => (askRequest.value = { ...question, resolve }));
}
