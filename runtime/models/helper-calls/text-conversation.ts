import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { WordsBound } from './bound-words.ts';
import type { StructuredAnswer } from './structured-runner.ts';

export interface ConversationOptions {
  /** A word for routing and the books. */
  purpose: string;
  system: string;
  effort?: Effort;
  /** Of each answer. */
  schema?: JsonSchema;
  /** How much of what was said a new session is told. */
  history?: { lines: number; chars: number };
  /** What errors and log lines call it. */
  label?: string;
  /** Where the words that it carries may go. */
  bound: WordsBound;
}

export interface LineRequest {
  input: string;
  signal?: AbortSignal;
  deadlineMs?: number;
  onText?(delta: string): void;
  /** The line is sent again from the start. */
  onRestart?(): void;
}

export interface LineAnswer extends Pick<StructuredAnswer, 'text' | 'structured' | 'by' | 'usage'> {
  /** The line ran on a kept session. */
  kept: boolean;
}

/** A conversation with a model that has no tools. */
export interface TextConversation {
  /** Warms it up in the background. */
  open(): void;
  say(line: LineRequest): Promise<LineAnswer>;
  close(): void;
}

export type ConversationOpener = (options: ConversationOptions) => TextConversation;

export const historyHeading = 'Earlier in this conversation, in order:';

export function answeredText({ text, structured }: Pick<LineAnswer, 'text' | 'structured'>): string {
  return text.trim() || (structured === undefined ? '(nothing)' : JSON.stringify(structured));
}
