import { extensionOfType } from '../../../../common/media/mime-type.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { storeMediaFile } from '../../library/tool-media.ts';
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

function generatedFileName(name: string, { mime, extension }: Pick<GenerationResult, 'mime' | 'extension'>): string {
  return `${slugOf(name, maxNameLength) || 'generated'}.${extensionOfType(mime) ?? extension}`;
}
