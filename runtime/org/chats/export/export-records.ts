import { chatTitleFor } from '../../../../common/chats/chat-title.ts';
import { isExternalId, lastIdPart } from '../../../../common/chats/external-ids.ts';
import { messageLevel } from '../../../../common/chats/line-levels.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { humanId, isOtherHuman, systemId } from '../../../../common/ids.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import { redactText } from '../../../../common/redaction/redact-text.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import type { Services } from '../../../services.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';

/** How one export names members and masks texts. */
export interface ExportWords {
  nameOf(memberId: string): string;
  mask(text: string): string;
}

export function exportWords(services: Services): ExportWords {
  const names = new Map<string, string>();
  return {
    nameOf(memberId) {
      const name = names.get(memberId) ?? exportNameOf(services, memberId);
      names.set(memberId, name);
      return name;
    },
    // When the vault fails, whatever looks like a secret is still kept out of a file that is meant to be handed on.
    mask(text) {
      try {
        return services.secrets.redact(text);
      } catch {
        return redactText(text);
      }
    },
  };
}

function exportNameOf(services: Services, memberId: string): string {
  if (memberId === systemId) return 'System';
  if (isExternalId(memberId)) return lastIdPart(memberId).trim() || 'External';
  const name = knownMemberName(services, memberId);
  if (memberId === humanId) return name ?? 'Owner';
  return name ?? (isOtherHuman(memberId) ? 'Former colleague' : memberId);
}

/** The content of `chat.json`. */
export function chatExportRecord(services: Services, chat: Conversation, { nameOf, mask }: ExportWords) {
  const { id, titleNamed, createdBy, createdAt, archivedAt, settings } = chat;
  const current = services.chats.members(id);
  const former = services.chats.conversationStore
    .members(id, true)
    .filter(({ leftAt }) => leftAt !== undefined)
    .sort((a, b) => a.joinedAt - b.joinedAt || compareText(a.memberId, b.memberId));
  return {
    format: 'ostrel-chat',
    v: 1,
    id,
    title: mask(chat.title),
    titleNamed,
    createdBy,
    createdAt,
    displayTitle: mask(chatTitleFor(chat, current, humanId, nameOf)),
    settings: {
      direct: settings.direct || undefined,
      hiddenFromList: settings.hiddenFromList || undefined,
      parentId: settings.parentId,
    },
    members: [...current, ...former].map(({ memberId, kind, role, joinedAt, leftAt }) => {
      return { id: memberId, kind, name: nameOf(memberId), role, joinedAt, leftAt };
    }),
    origin: { deviceId: services.pcs.self()?.id },
    archivedAt,
  };
}

/** One line of a month file. What is undefined is left out by JSON. */
export function messageExportLine(line: Message, { nameOf, mask }: ExportWords) {
  const { id, seq, kind, authorId, attachments, mentions, replyTo, taskId, state, createdAt, editedAt } = line;
  const { model, modelHint, status, imported } = line.meta;
  const meta = dropUndefined({
    model: typeof model === 'string' ? model : undefined,
    modelHint,
    status: status && { type: status.type, text: mask(status.text) },
    imported: imported === true || undefined,
  });
  return {
    id,
    seq,
    author: { id: authorId, kind: line.authorKind, name: nameOf(authorId) },
    kind,
    level: messageLevel(line),
    body: mask(line.body),
    attachments,
    mentions: mentions.length > 0 ? mentions : undefined,
    replyTo,
    taskId,
    state: state === 'failed' || state === 'stopped' ? state : undefined,
    meta: Object.keys(meta).length > 0 ? meta : undefined,
    createdAt,
    editedAt,
  };
}
