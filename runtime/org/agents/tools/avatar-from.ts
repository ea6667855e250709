import { throwBadRequest } from '../../../../common/errors.ts';
import { humanId, isFileId } from '../../../../common/ids.ts';
import { trimmed } from '../../../../common/json.ts';
import { avatarAfterRename, nameInitials } from '../../../../common/org/avatars.ts';
import { origins } from '../../../../common/origin.ts';
import type { Agent, Avatar } from '../../../../common/records/agent.ts';
import type { StatusLine } from '../../../../common/records/message.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { pngFallback } from '../../../media/vision/convert-image.ts';
import type { Services } from '../../../services.ts';
import { currentToolChat } from '../../../tools/chat-context.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';

const madeByAgents = 'agent-portraits';
const maxPortraitBytes = mebibyte;
const shrunkPx = 512;
const oneEmoji =
  /^(?:\p{Regional_Indicator}{2}|\p{Extended_Pictographic}(?:[\p{Emoji_Modifier}\u{e0020}-\u{e007f}]|\ufe0f|\u200d\p{Extended_Pictographic})*)$/u;

interface AvatarWish {
  color?: number;
  emoji?: string;
  fileId?: string;
  /** The picture made small enough, where it was too heavy. */
  shrunk?: Uint8Array;
}

export function avatarFrom(context: ToolContext, agent: Agent, name: string, wish: AvatarWish): Avatar {
  const { emoji, fileId, color = agent.avatar.color } = wish;
  const isMade = agent.avatar.kind !== 'image' || context.services.kv.get(madeByAgents, agent.avatar.value);
  if (!isMade && !isNewOneAskedFor(context.services, agent)) {
    throwBadRequest('This agent has a photo the person chose; it stays.');
  }
  if (fileId && emoji !== undefined) throwBadRequest('Set either avatar.fileId or avatar.emoji, not both.');
  if (fileId) return { kind: 'image', value: checkPortrait(context, fileId, wish.shrunk), color };
  if (emoji === undefined) return { ...avatarAfterRename(agent, name), color };
  if (!emoji.trim()) return { kind: 'initials', value: nameInitials(name), color };
  if (!oneEmoji.test(emoji.trim())) throwBadRequest('avatar.emoji must be a single emoji.');
  return { kind: 'emoji', value: emoji.trim(), color };
}

/** Nothing for a picture that is light enough, is no PNG of this run, or stays too heavy. */
export async function shrunkPortrait(
  context: ToolContext,
  fileId: string | undefined,
): Promise<Uint8Array | undefined> {
  const { files } = context.services;
  const file = isFileId(fileId) && isMadeByRun(context, fileId) ? files.get(fileId) : undefined;
  if (file?.mime !== 'image/png' || file.size <= maxPortraitBytes) return undefined;
  const small = await pngFallback(await files.read(file.id), shrunkPx);
  return small && small.data.length <= maxPortraitBytes ? small.data : undefined;
}

/** Remembers that an agent made the picture: any other one is the person's choice. */
export function announcePortrait(context: ToolContext, agent: Agent): void {
  const { services } = context;
  const fileId = agent.avatar.value;
  const chatId = currentToolChat(context);
  const line: StatusLine = {
    type: 'note',
    text: `New portrait for ${agent.name}.`,
    details: { agentId: agent.id, avatar: 'image', fileId },
  };
  guarded(services.log, 'portrait note not posted', () => {
    services.kv.set(madeByAgents, fileId, true, services.clock.now());
    if (chatId) services.chats.status(chatId, line, { authorId: context.agent.id });
  });
}

function isNewOneAskedFor({ tasks }: Services, { id }: Agent): boolean {
  return tasks.repo
    .openFor(id)
    .some(({ origin, createdBy }) => origin?.label === origins.face.label && createdBy === humanId);
}

function checkPortrait(context: ToolContext, fileId: string, shrunk?: Uint8Array): string {
  const file = isFileId(fileId) && isMadeByRun(context, fileId) && context.services.files.get(fileId);
  if (!file) {
    throwBadRequest(
      "avatar.fileId must be an image my own run made (media.image, or my engine's own image tool where it has one).",
    );
  }
  if (file.mime !== 'image/png' && file.mime !== 'image/jpeg')
    throwBadRequest('The portrait must be a PNG or JPEG image.');
  if (file.size <= maxPortraitBytes || shrunk) return fileId;
  return throwBadRequest(
    'The portrait must be at most 1 MB and this one could not be shrunk (a JPEG, or a PNG the app cannot read). Generate a new, simpler square 512 px image and try again.',
  );
}

function isMadeByRun({ services, runId, conversationId }: ToolContext, fileId: string): boolean {
  const results = services.runs.items(runId).filter(({ kind, data }) => kind === 'tool_result' && data.ok !== false);
  if (results.some(({ name, data }) => name === 'media.image' && trimmed(data.output).includes(fileId))) return true;
  if (!conversationId || !results.some(({ name = '' }) => /image_?gen/i.test(name))) return false;
  return services.chats
    .messages(conversationId)
    .some((line) => line.runId === runId && line.attachments.some((file) => file.fileId === fileId));
}
