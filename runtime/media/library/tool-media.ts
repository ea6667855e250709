// What the tools that make, find or show media have in common.
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { fileIdOf } from '../../../common/media/media-ref.ts';
import type { MediaEntry } from '../../../common/records/media-entry.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { contextChatId, isChatMember } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { type MediaLibrary, notInLibraryText } from './media-library.ts';

/** Stores the bytes as media of the tool's chat. */
export async function storeMediaFile(
  context: ToolContext,
  bytes: Uint8Array,
  name: string,
  mime: string,
  durationMs?: number,
): Promise<{ row: MediaEntry; chatId?: string }> {
  const { files, media } = context.services;
  const file = await files.put(bytes, name, mime);
  const ownChat = contextChatId(context);
  const chatId = ownChat && isChatMember(context, ownChat) ? ownChat : undefined;
  return { row: media.record({ ...file, durationMs: file.durationMs ?? durationMs }, chatId), chatId };
}

/** The file that a tool's argument names, if the agent may use it. */
export function mediaForTool(
  { services, agent, runId }: Pick<ToolContext, 'services' | 'agent' | 'runId'>,
  reference: string,
  verb: string,
): { media: MediaLibrary; info: MediaEntry } | { refused: ToolCallResult } {
  const fileId = fileIdOf(reference);
  if (!fileId) return { refused: errorResult('Pass the file id (64 hexadecimal characters).') };
  const media = services.media.library;
  const view = colleagueView(services, runId);
  // A file's id is made of what it holds: whoever has a copy could learn that the owner has it too.
  const isHidden = view?.seesFile(fileId) === false;
  const info = isHidden ? undefined : media.openTo(fileId, agent.id);
  if (info) return { media, info };
  if (isHidden || !media.get(fileId)) return { refused: errorResult(notInLibraryText) };
  return {
    refused: errorResult(`I can only ${verb} media of chats I am a member of and whose readers all read this chat.`),
  };
}

export function mediaBlock({ fileId, kind }: Pick<MediaEntry, 'fileId' | 'kind'>): string {
  const block = { type: 'media', fileId, kind: kind === 'audio' || kind === 'video' ? kind : 'image' };
  return ['```ui', JSON.stringify(block), '```'].join('\n');
}

/** A row as a tool shows it. */
export function mediaInfo(row: MediaEntry) {
  const { fileId, kind, mime, name, width, height, durationMs, pages, description, tags, describedBy } = row;
  return dropUndefined({
    fileId,
    chatId: row.conversationId,
    kind,
    mime,
    name,
    bytes: row.size,
    width,
    height,
    durationMs,
    pages,
    description: description && cutText(description, 600),
    tags,
    describedBy,
    describedAt: row.describedAt === undefined ? undefined : new Date(row.describedAt).toISOString(),
    storedAt: new Date(row.createdAt).toISOString(),
  });
}

/** Nothing unless the turn's model is known not to see. */
export function cannotSeeNote({ services, modelId }: ToolContext, what: string, hint: string): string | undefined {
  const model = modelId ? attempt(() => services.catalog.get(modelId)) : undefined;
  if (model?.caps.vision !== false) return undefined;
  return `${what}, and my model (${model.name}) cannot see images. ${hint}, or switch to a model that can see (models.list, model.set).`;
}
