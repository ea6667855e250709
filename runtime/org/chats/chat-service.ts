import { withBlockWords } from '../../../common/blocks/message/block-words.ts';
import { isHiddenChat } from '../../../common/chats/chat-kind.ts';
import { isExternalId, lastIdPart } from '../../../common/chats/external-ids.ts';
import { agentIdsOf, leadIdOf } from '../../../common/chats/members.ts';
import type { EachField } from '../../../common/columns.ts';
import { throwNotFound } from '../../../common/errors.ts';
import { companyRoomId, humanId, isHumanId, isOtherHuman, systemId } from '../../../common/ids.ts';
import type { ChatSummary, Conversation, Member } from '../../../common/records/conversation.ts';
import type { Draft, Message, StatusLine } from '../../../common/records/message.ts';
import { matchesQuery, searchSnippet } from '../../../common/text/search-text.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { ConversationStore } from '../../storage/chats/conversation-store.ts';
import { AgentActivity } from '../../turns/agent-activity.ts';
import type { ChatAccess } from '../../visibility/chat-access.ts';
import { originOf } from '../../visibility/company-chats.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import { chatsOfTask } from '../task-rooms/task-room.ts';
import { archiveChat, unarchiveAsPartner, unarchiveChat, unarchiveForTask } from './archiving.ts';
import { chooseLead } from './choose-lead.ts';
import { createChat, type NewChat } from './create-chat.ts';
import { attachmentFileIds } from './files/line-files.ts';
import { DeletedPlaces } from './lines/deleted-places.ts';
import { demoteMessage, type Edit, editMessage } from './lines/edit-line.ts';
import { mentionsOf } from './lines/line-mentions.ts';
import { type AgentLine, postAgentMessage } from './lines/post-agent-line.ts';
import { deleteMessage, reconcileStreamingMessages } from './lines/remove-line.ts';
import { type NewLine, sendLine } from './lines/send-line.ts';
import { type MemberChanges, setMembers } from './member-changes.ts';
import { removeChat } from './remove-chat.ts';
import { type ChatWithMembers, chatSummaries } from './stores/chat-summaries.ts';
import { MessageStore, type PageOptions, type SearchOptions } from './stores/message-store.ts';
import { type ChatPatch, updateChat } from './update-chat.ts';

const activityGapMs = 250;

interface ListOptions {
  forMember?: string;
  /** Archived chats too, and those that are not the person's own conversations. */
  includeHidden?: boolean;
  /** Task rooms too. */
  threads?: boolean;
  search?: string;
}

interface StatusOptions {
  authorId?: string;
  taskId?: string;
  runId?: string;
}

/** The one door to chats and their lines. Called inside a transaction, it announces and delivers after the commit. */
export class ChatService {
  readonly conversationStore: ConversationStore;
  readonly messageStore: MessageStore;
  readonly deletedPlaces = new DeletedPlaces();
  /** Which agent works where. */
  readonly live: AgentActivity;
  readonly #stopUnarchiving: () => void;

  constructor(private readonly services: Services) {
    this.conversationStore = new ConversationStore(services.db);
    this.messageStore = new MessageStore(services.db);
    this.live = new AgentActivity(services.bus, activityGapMs, (taskId) => chatsOfTask(services, taskId));
    this.#stopUnarchiving = services.bus.on('task.upserted', (task) => {
      if (!cameFromElsewhere(task) || originOf(services, 'tasks', task.id)) unarchiveForTask(services, task);
    });
  }

  dispose(): void {
    this.#stopUnarchiving();
    this.live.dispose();
  }

  list({ forMember, includeHidden, threads, search = '' }: ListOptions = {}): ChatSummary[] {
    const stored = this.conversationStore.list({ includeArchived: includeHidden, threads, forMember });
    const members = this.conversationStore.membersOf(stored.map(({ id }) => id));
    const chats = stored
      .map((chat) => ({ ...chat, members: members.get(chat.id) ?? [] }))
      .filter((chat) => includeHidden || !isHiddenChat(chat));
    return chatSummaries(this.services.db, search.trim() ? this.#matching(chats, search) : chats);
  }

  /** The chats with these ids, in that order. */
  summaries(ids: readonly string[]): ChatSummary[] {
    const members = this.conversationStore.membersOf(ids);
    const chats = ids.flatMap((id) => this.get(id) ?? []);
    return chatSummaries(
      this.services.db,
      chats.map((chat) => ({ ...chat, members: members.get(chat.id) ?? [] })),
    );
  }

  get(id: string): Conversation | undefined {
    return this.conversationStore.get(id);
  }

  require(id: string): Conversation {
    return this.get(id) ?? throwNotFound('Chat', { conversationId: id });
  }

  summary(id: string): ChatSummary {
    return this.summaryIfAny(id) ?? throwNotFound('Chat', { conversationId: id });
  }

  summaryIfAny(id: string): ChatSummary | undefined {
    const chat = this.get(id);
    return chat && chatSummaries(this.services.db, [{ ...chat, members: this.members(id) }])[0];
  }

  /** Without those who left. */
  members(id: string): Member[] {
    return this.conversationStore.members(id);
  }

  isMember(id: string, memberId: string): boolean {
    const member = this.conversationStore.member(id, memberId);
    return member !== undefined && member.leftAt === undefined;
  }

  lead(id: string, members = this.members(id)): string | undefined {
    const choose = () =>
      chooseLead({
        agentIds: agentIdsOf(members),
        createdBy: this.get(id)?.createdBy ?? systemId,
        agents: this.services.agents,
      });
    return leadIdOf(members) ?? choose();
  }

  create(input: NewChat): Conversation {
    const chat = createChat(this.services, input);
    this.emitConversation(chat.id);
    return chat;
  }

  update(id: string, patch: ChatPatch, actor: string): Conversation {
    return updateChat(this.services, this.require(id), patch, actor);
  }

  setMembers(id: string, changes: MemberChanges, actor: string, { quiet = false } = {}): Member[] {
    setMembers(this.services, this.require(id), changes, actor, quiet);
    return this.members(id);
  }

  /** For a partner, on their own list alone. */
  archive(id: string, personId = humanId): void {
    archiveChat(this.services, this.require(id), personId);
  }

  /** A partner also brings back what the owner has archived, and the chat says so. */
  unarchive(id: string, personId = humanId): void {
    if (isOtherHuman(personId)) unarchiveAsPartner(this.services, id, personId);
    else unarchiveChat(this.services, this.require(id));
  }

  remove(id: string): void {
    removeChat(this.services, this.require(id));
  }

  /** Stores a line once per client id, announces it and hands it to delivery. `chat` spares a second reading. */
  send(input: NewLine, chat = this.require(input.conversationId)): Message {
    return sendLine(this.services, chat, input);
  }

  /** A status line; it speaks as `authorId` only when that is an agent of the chat. */
  status(chatId: string, line: StatusLine, { authorId, taskId, runId }: StatusOptions = {}): Message {
    const byAgent = authorId !== undefined && agentIdsOf(this.members(chatId)).includes(authorId);
    return this.send({
      conversationId: chatId,
      authorId: byAgent ? authorId : systemId,
      kind: 'status',
      body: line.text,
      meta: { status: line },
      taskId,
      runId,
    });
  }

  postAgentMessage(chatId: string, agentId: string, runId: string | undefined, line: AgentLine): Message {
    return postAgentMessage(this.services, this.require(chatId), agentId, runId, line);
  }

  mentionsOf(chatId: string, authorId: string, body: string): string[] {
    return mentionsOf(this.services, this.members(chatId), authorId, body);
  }

  edit(messageId: string, body: string, actor: string, how?: Edit): Message {
    return editMessage(this.services, this.requireMessage(messageId), body, actor, how);
  }

  demote(messageId: string): void {
    demoteMessage(this.services, this.requireMessage(messageId));
  }

  removeMessage(messageId: string, actor: string): void {
    deleteMessage(this.services, this.requireMessage(messageId), actor);
  }

  message(id: string): Message | undefined {
    return this.messageStore.get(id);
  }

  requireMessage(id: string): Message {
    return this.message(id) ?? throwNotFound('Message', { messageId: id });
  }

  /** For the app's own work. Whoever calls gets what `messagesFor` gives. */
  messages(chatId: string, options?: PageOptions): Message[] {
    return this.messageStore.page(chatId, 'all', options);
  }

  messagesFor({ chat, times }: Pick<ChatAccess, 'chat' | 'times'>, options?: PageOptions): Message[] {
    return this.messageStore.page(chat.id, times, options);
  }

  /**
   * A mark never passes the chat's last line: it would hide the lines still to come. Nor does a person's pass an answer that is
   * still being written: they may leave before it is there.
   */
  markRead(chatId: string, memberId: string, seq: number): void {
    const last = isHumanId(memberId) ? this.messages(chatId, { limit: 1 }).at(-1) : undefined;
    const { lastSeq } = this.require(chatId);
    const upTo = Math.min(seq, last?.state === 'streaming' ? last.seq - 1 : lastSeq);
    if (this.conversationStore.advanceRead(chatId, memberId, upTo)) this.emitConversation(chatId);
  }

  search(query: string, options?: SearchOptions): { message: Message; snippet: string }[] {
    return this.messageStore.search(query, options).map((message) => {
      const text = [withBlockWords(message.body, ' · '), ...message.attachments.map(({ name }) => name)].join(' ');
      return { message, snippet: searchSnippet(text, query) };
    });
  }

  draft(chatId: string): Draft | undefined {
    return this.conversationStore.draft(chatId);
  }

  saveDraft(chatId: string, text: string, { attachments = [], secretIds = [], id }: Partial<Draft> = {}): void {
    const ids = attachmentFileIds(attachments);
    const before = attachmentFileIds(this.draft(chatId)?.attachments ?? []);
    const now = this.services.clock.now();
    const draft: EachField<Draft> = { id, text, attachments, secretIds };
    this.conversationStore.saveDraft(this.require(chatId).id, draft, now);
    // The line that they were sent with may still be on its way.
    const dropped = before.filter((id) => !ids.includes(id));
    if (dropped.length > 0) this.services.files.reclaim(dropped, now + dayMs);
  }

  /** At start-up: removes what turns left unfinished, and gives the number of lines that were still streaming. */
  reconcileStreaming(): number {
    return reconcileStreamingMessages(this.services);
  }

  /** How status lines name a member; the owner reads them. */
  nameOf(memberId: string): string {
    if (memberId === humanId) return 'You';
    if (isExternalId(memberId)) return lastIdPart(memberId) || memberId;
    return knownMemberName(this.services, memberId) ?? (isOtherHuman(memberId) ? 'Former colleague' : memberId);
  }

  emitConversation(chatId: string): void {
    this.services.db.afterCommit(() => {
      const summary = this.summaryIfAny(chatId);
      if (summary) this.services.bus.emit('conversation.upserted', summary);
    });
  }

  ensureCompanyRoom(): void {
    const room = this.get(companyRoomId);
    if (!room) {
      this.create({ id: companyRoomId, title: 'Company room', agentIds: [], createdBy: systemId });
      return;
    }
    if (!room.settings.room || !room.settings.defaultRoom) this.update(companyRoomId, { settings: {} }, systemId);
    this.unarchive(companyRoomId);
  }

  #matching(chats: ChatWithMembers[], search: string): ChatWithMembers[] {
    const memberIds = new Set(chats.flatMap(({ members }) => members.map(({ memberId }) => memberId)));
    const names = new Map([...memberIds].map((id) => [id, this.nameOf(id)]));
    return chats.filter(({ title, members }) =>
      matchesQuery([title, ...members.map(({ memberId }) => names.get(memberId))].join(' '), search),
    );
  }
}
