type ToolContent = { type: 'text'; text: string } | { type: 'image'; mime: string; dataBase64: string };

export interface ToolCallResult {
  content: ToolContent[];
  structured?: unknown;
  isError?: boolean;
  effect?: { status: 'confirmed' | 'unknown' | 'failed' };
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

export function resultText({ content }: ToolCallResult): string {
  return content.map((part) => (part.type === 'text' ? part.text : `[${part.mime}]`)).join('\n');
}
