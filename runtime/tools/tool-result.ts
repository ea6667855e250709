import { isPlainObject } from '../../common/json.ts';

export type ToolContent = { type: 'text'; text: string } | { type: 'image'; mime: string; dataBase64: string };

export interface ToolCallResult {
  content: ToolContent[];
  structured?: unknown;
  isError?: boolean;
  /** How a step that reaches beyond the company ended, when `isError` does not say it. */
  effect?: { status: 'confirmed' | 'unknown' | 'failed' };
  /** The journal keeps its text whole. */
  whole?: true;
  /** The marks of the chat lines whose words it shows without their headers. */
  quotes?: string;
}

export function textResult(text: string): ToolCallResult {
  return { content: [{ type: 'text', text }] };
}

export function jsonResult(value: unknown): ToolCallResult {
  return { ...textResult(JSON.stringify(value)), structured: value };
}

export function errorResult(text: string): ToolCallResult {
  return { ...textResult(text), isError: true };
}

export function keepWhole(result: ToolCallResult): ToolCallResult {
  return { ...result, whole: true };
}

/** Whatever a tool's `run` gave. */
export function toToolResult(value: unknown): ToolCallResult {
  if (typeof value === 'string') return textResult(value);
  return isToolResult(value) ? value : jsonResult(value ?? null);
}

export function resultText({ content }: ToolCallResult): string {
  return content.map((part) => (part.type === 'text' ? part.text : `[${part.mime}]`)).join('\n');
}

/** The text parts alone. */
export function resultContentText({ content }: ToolCallResult): string {
  return content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
}

/** With one more line for the model to read. */
export function withLine(result: ToolCallResult, text: string | undefined): ToolCallResult {
  return text ? { ...result, content: [...result.content, { type: 'text', text }] } : result;
}

function isToolResult(value: unknown): value is ToolCallResult {
  return isPlainObject(value) && Array.isArray(value.content);
}

/** The refusal of a call that works in steps: those before it stay done, and the agent must know. */
export function refusedAfter(done: readonly string[], refusal: string): ToolCallResult {
  return errorResult(done.length > 0 ? `Done: ${done.join(', ')}. Then refused: ${refusal}` : refusal);
}
