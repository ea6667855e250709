import type { ToolContext } from '../../../tools/tool-context.ts';
import { storeMediaFile } from '../../library/tool-media.ts';
import { extensionOfType } from '../media-types.ts';
import type { GenerationResult } from '../run-generation.ts';

export interface StoredAs {
  name: string;
  description: string;
  tags: string[];
}

const maxNameLength = 48;

/** A description that somebody gave the same content before stays. */
export async function storeGenerated(context: ToolContext, result: GenerationResult, { name, ...about }: StoredAs) {
  const { bytes, mime, durationMs } = result;
  const stored = await storeMediaFile(context, bytes, generatedFileName(name, result), mime, durationMs);
  const { row, chatId } = stored;
  if (chatId && row.conversationId === chatId && !row.describedBy)
    context.services.media.library.describe(row.fileId, about, context.agent.id);
  return stored;
}

export function generatedFileName(
  name: string,
  { mime, extension }: Pick<GenerationResult, 'mime' | 'extension'>,
): string {
  const words = name
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-/, '');
  return `${words.slice(0, maxNameLength).replace(/-$/, '') || 'generated'}.${extensionOfType(mime) ?? extension}`;
}
