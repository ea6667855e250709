import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import type { EngineRequest } from '../contract/engine-request.ts';

export interface InlineImage {
  mime: string;
  dataBase64: string;
}

export function toolResultText({ content }: ToolCallResult, max = 200_000): string {
  const text = content.map((part) => (part.type === 'text' ? part.text : `[image ${part.mime}]`)).join('\n');
  return text.length > max ? `${firstChars(text, max)}\n[truncated]` : text;
}

export function toolResultImages({ content }: ToolCallResult): InlineImage[] {
  return content.flatMap((part) => (part.type === 'image' ? { mime: part.mime, dataBase64: part.dataBase64 } : []));
}

/** A call that throws goes back to the model as an error, and the turn goes on. */
export async function safeToolCall(
  callTool: EngineRequest['callTool'],
  name: string,
  args: JsonObject,
  id: string,
): Promise<ToolCallResult> {
  try {
    return await callTool(name, args, id);
  } catch (thrown) {
    return errorResult(firstChars(asText(asObject(thrown).message), 500) || 'The tool failed.');
  }
}
