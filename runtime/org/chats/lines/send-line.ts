import { isProgram } from '../../../../common/calls/call-participants.ts';
import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import { addressedAgents, hasMember } from '../../../../common/chats/members.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Conversation, Member } from '../../../../common/records/conversation.ts';
import { isSentAlone, type Message } from '../../../../common/records/message.ts';
import type { ModelChoice } from '../../../models/chat-model-choice.ts';
import { hintsOfLine, isForHomeAlone } from '../../../models/home/nearby-line.ts';
import type { Services } from '../../../services.ts';
import { refuseFlood } from '../../../visibility/bring-limit.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';
import { composeLine } from './compose-line.ts';
import { publishLine } from './publish-line.ts';
import { refuseWriter } from './refuse-writer.ts';
import { titleFromFirstLine } from './title-from-line.ts';

type LineFields = 'authorKind' | 'kind' | 'body' | 'attachments' | 'mentions' | 'priority' | 'silent' | 'meta';

export interface NewLine extends Partial<Pick<Message, LineFields | 'replyTo' | 'taskId' | 'runId'>>, ModelChoice {
  conversationId: string;
  authorId: string;
  /** The sender's own id of the line: sent again, it gives the stored line and changes nothing. */
  clientId?: string;
  /** The mentions are all whom it names: it was written earlier, and its names may be others' by now. */
  writtenEarlier?: boolean;
  speech?: unknown;
  marks?: unknown;
  /** False stores and announces the line, and wakes and notifies nobody. */
  deliver?: boolean;
}

export function sendLine(services: Services, chat: Conversation, input: NewLine): Message {
  const stored = sentBefore(services, input);
  if (stored) return stored;
  const members = services.chats.members(chat.id);
  const line = composeLine(services, members, input);
  const isMember = hasMember(members, line.authorId);
  const isPartners = isPartnerHere(services, line.authorId);
  refuseWriter(services, chat.id, line);
  refuseFlood(services, line.authorId, 'messages');
  const deliver = input.deliver !== false;

  services.db.tx(() => {
    if (!isMember && (isPartners || line.authorId === humanId)) joinLeader(services, chat, line);
    if (line.authorKind === 'human' && line.kind === 'text') noteModelChoice(services, chat, line, members, input);
    appendLine(services, line);
    // A chat's title stands above all its lines, also where another model reads them.
    if (deliver && !isForHomeAlone(services, line)) titleFromFirstLine(services, line);
  });

  publishLine(services, line, { deliver });
  if (line.authorKind === 'human' && !isSentAlone(line)) services.usage.touch();
  return line;
}

/** Gives the line its sequence number and stores it. Needs a transaction around it. */
export function appendLine(services: Pick<Services, 'chats'>, line: Message): void {
  const { conversationStore, messageStore } = services.chats;
  const { conversationId, authorId, authorKind } = line;
  const isPerson = authorKind === 'human' && !isSentAlone(line);
  line.seq = conversationStore.nextSeq(conversationId, line.createdAt, { quiet: line.silent });
  messageStore.insert(line);
  if (isPerson) conversationStore.advanceRead(conversationId, authorId, line.seq);
  else if (authorKind !== 'system') conversationStore.advanceReadIfCaughtUp(conversationId, authorId, line.seq);
}

function sentBefore(services: Services, { conversationId, clientId, authorId }: NewLine): Message | undefined {
  const stored = clientId ? services.chats.messageStore.sent(conversationId, clientId) : undefined;
  if (!stored || (stored.conversationId === conversationId && stored.authorId === authorId)) return stored;
  throw new OstrelError('conflict', 'This message id names another message.', { details: { conversationId } });
}

function joinLeader(services: Services, chat: Conversation, line: Message): void {
  if (isDirectChat(chat) || isProgram(line.meta.call)) return;
  services.chats.conversationStore.upsertMember({
    conversationId: chat.id,
    memberId: line.authorId,
    kind: 'human',
    role: 'member',
    readSeq: chat.lastSeq,
    joinedAt: line.createdAt,
  });
}

/** What is picked in the chat holds for each line until the person picks anew; what came with the line, for it alone. */
function noteModelChoice(
  services: Services,
  { settings }: Conversation,
  line: Message,
  members: Member[],
  choice: ModelChoice,
): void {
  const hint = hintsOfLine(services, settings, addressedAgents(line, members), choice);
  if (hint) line.meta.modelHint = hint;
  else delete line.meta.modelHint;
}
