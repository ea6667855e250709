// Tool results for the wires whose results hold nothing but text.
import type { ToolCallResult } from '../../tools/tool-result.ts';
import { toolResultImages, toolResultText } from '../shared/tool-calls.ts';
import type { CallResult } from './api-conversation.ts';
import type { LoadedPart } from './opening-parts.ts';

export function plainResult(output: ToolCallResult): string {
  return `${output.isError ? 'ERROR: ' : ''}${toolResultText(output) || 'ok'}`;
}

/** The user message that follows the results; empty when they carry no images. */
export function returnedImages(results: CallResult[]): LoadedPart[] {
  const images = results.flatMap(({ output }) => toolResultImages(output));
  if (images.length === 0) return [];
  const heading = { type: 'text', text: 'Images returned by the tool calls above:' } as const;
  return [heading, ...images.map((image) => ({ type: 'image' as const, ...image }))];
}
