import { existsSync } from 'node:fs';
import { externalName, isExternalAgentId } from '../../../common/chats/external-ids.ts';
import { isOfTask, isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { agentIdsOf } from '../../../common/chats/members.ts';
import { mentionsIn } from '../../../common/chats/mentions.ts';
import { humanId } from '../../../common/ids.ts';
import type { ChatSummary, Member } from '../../../common/records/conversation.ts';
import { isWords, kindOf, type Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { isAudioOrVideo } from '../../media/facts/file-types.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { markUnread, unreadTest } from '../agent-texts/unread.ts';
import { revokeExternalTokens, revokeOnRemovals } from '../external/revoke-tokens.ts';
import { tellClosed } from '../people/end-work-with.ts';
import { seeToReachedHere } from '../taken-back/what-goes-back.ts';
import { ImportantLineLimiter } from './brakes/important-lines.ts';
import { lineNotices, notifyHumans } from './notify-humans.ts';
import { isQuietLine } from './quiet/quiet-lines.ts';
import { unansweredLines } from './redelivery.ts';
import { LineRouter } from './routing/line-router.ts';

/** What happens after a line is stored: agents are woken, people are told. */
export class MessageFlow {
  readonly #router: LineRouter;
  readonly #limiter: ImportantLineLimiter;
  readonly #held: HeldDictation;
  readonly #stops: (() => void)[];

  constructor(private readonly services: Services) {
    this.#router = new LineRouter(services);
    this.#limiter = new ImportantLineLimiter(services);
    this.#held = new HeldDictation(services, (line) => this.deliver(line, true));
    this.#stops = [
      revokeOnRemovals(services),
      services.bus.on('person.upserted', (person) => {
        if (cameFromElsewhere(person)) seeToReachedHere(services, 'right', { personId: person.id });
      }),
    ];
  }

  /** `chat` spares a caller that has just read the chat a second reading. */
  onMessage(line: Message, chat?: ChatSummary): void {
    if (!this.#held.hold(line)) this.deliver(line, true, chat);
  }

  /**
   * At start-up: routes the lines again that no agent took up before the stop, and gives their number. With an agent, those
   * of its chats alone.
   */
  recover(agentId?: string): number {
    const { chats } = this.services;
    let delivered = 0;
    for (const line of unansweredLines(this.services)) {
      if (agentId && !chats.isMember(line.conversationId, agentId)) continue;
      const redeliver = () => {
        this.deliver(line, false);
        delivered++;
      };
      guarded(this.services.log, 'redelivery failed', redeliver, { messageId: line.id });
    }
    return delivered;
  }

  /** A line that is not `fresh` is only routed: its notices went out the first time. */
  deliver(line: Message, fresh: boolean, chat = this.services.chats.summary(line.conversationId)): void {
    if (!isWords(line)) {
      this.#onStatus(line);
      return;
    }
    if (line.state === 'streaming') return;
    if (line.kind === 'answer' && line.authorKind === 'human') this.#router.progress(line.conversationId);
    const { members } = chat;
    if (fresh && isQuietLine(line)) this.#quietArrived(members);
    const externalsNamed = externalMentions(line, members);
    if (line.silent && (!kindOf(line).wakes || (externalsNamed.length === 0 && !namesSomebody(line, members)))) return;

    const important = this.#limiter.important(line);
    try {
      this.#router.route(line, chat, important, externalsNamed);
    } finally {
      if (fresh) {
        guarded(this.services.log, 'message notification failed', () =>
          notifyHumans(this.services, line, chat, important),
        );
        announceExternalMentions(this.services, line, externalsNamed);
        guarded(this.services.log, 'a colleague was not told why nobody answers', () =>
          tellClosed(this.services, line, chat),
        );
      }
    }
  }

  /** A changed line names others than before: it is news for them alone. `isTold`: by the PC where it was changed. */
  namedAnew(line: Message, before: Message, isTold = false): void {
    const mentions = line.mentions.filter((id) => !before.mentions.includes(id));
    if (mentions.length === 0 || !kindOf(line).wakes || line.state !== 'final') return;
    const { services } = this;
    const tell = () => {
      const chat = services.chats.summary(line.conversationId);
      const call = { ...line, mentions, priority: 'normal' } as const;
      for (const agentId of agentIdsOf(chat.members).filter((id) => mentions.includes(id)))
        if (!unreadTest(services, agentId, chat.id)(line)) markUnread(services, agentId, chat.id, line);
      if (isTold) return;
      this.#router.route(call, chat, false, []);
      for (const { person, notice } of lineNotices(services, call, chat, false))
        if (mentions.includes(person)) services.notifications.notify({ person }, notice);
    };
    guarded(services.log, 'whom a changed line names was not told', tell, { messageId: line.id });
  }

  /** Another PC has woken whom the line wakes. An outside agent may be connected to this one. */
  deliveredElsewhere(line: Message): void {
    this.#router.routedElsewhere(line);
    if (!isWords(line)) return;
    const members = this.services.chats.members(line.conversationId);
    if (isQuietLine(line)) this.#quietArrived(members);
    announceExternalMentions(this.services, line, externalMentions(line, members));
  }

  dispose(): void {
    this.#held.dispose();
    for (const stop of this.#stops) stop();
  }

  #onStatus(line: Message): void {
    const { conversationId, meta } = line;
    if (isOfTask(line)) this.#router.progress(conversationId);
    const memberId = meta.status?.details?.memberId;
    if (meta.status?.type !== 'member_removed' || !isExternalAgentId(memberId)) return;
    const revoke = () => revokeExternalTokens(this.services, { conversationId, memberIds: [memberId] });
    guarded(this.services.log, 'external agent token not revoked', revoke, { conversationId });
  }

  #quietArrived(members: Member[]): void {
    const pickUp = () => this.services.dispatcher.quietArrived(agentIdsOf(members));
    guarded(this.services.log, 'quiet pickup on arrival failed', pickUp);
  }
}

function namesSomebody({ mentions, authorId }: Message, members: Member[]): boolean {
  return mentions.some((id) => id !== authorId && (id === humanId || agentIdsOf(members).includes(id)));
}

/** The outside agents among the members that a line names. */
function externalMentions(line: Message, members: readonly Member[]): string[] {
  const outsiders = members
    .filter(({ memberId, leftAt }) => isExternalAgentId(memberId) && memberId !== line.authorId && leftAt === undefined)
    .map(({ memberId }) => ({ id: memberId, names: [externalName(memberId)] }));
  if (outsiders.length === 0) return [];
  const named = [...line.mentions, ...mentionsIn(line.body, outsiders)];
  return outsiders.map(({ id }) => id).filter((id) => named.includes(id));
}

function announceExternalMentions(services: Pick<Services, 'bus'>, line: Message, memberIds: readonly string[]): void {
  const { conversationId, id: messageId, seq } = line;
  for (const memberId of memberIds) services.bus.emit('external.mention', { conversationId, memberId, messageId, seq });
}

/** Holds a voice note back until its transcript is there, so that the agent wakes to words. */
class HeldDictation {
  readonly #held = new Map<string, NodeJS.Timeout>();
  readonly #subscriptions: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly deliver: (line: Message) => void,
    private readonly waitMs = 60_000,
  ) {
    this.#subscriptions = [
      services.bus.on('message.updated', (line) => {
        if (hasText(line)) this.#release(line);
      }),
      services.bus.on('message.removed', ({ id }) => this.#drop(id)),
    ];
  }

  /** Says whether the line is held. */
  hold(line: Message): boolean {
    if (this.#held.has(line.id)) return true;
    if (!awaitsTranscript(this.services, line)) return false;
    this.#held.set(line.id, setTimeout(() => this.#release(line), this.waitMs).unref());
    return true;
  }

  dispose(): void {
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    for (const id of this.#held.keys()) this.#drop(id);
  }

  #release(line: Message): void {
    if (!this.#drop(line.id)) return;
    // Read anew: its chat may have another id by now.
    const deliver = () => this.deliver(this.services.chats.message(line.id) ?? line);
    guarded(this.services.log, 'held dictation not delivered', deliver, { messageId: line.id });
  }

  #drop(id: string): boolean {
    clearTimeout(this.#held.get(id));
    return this.#held.delete(id);
  }
}

function hasText(line: Message): boolean {
  return line.body.trim() !== '' || Boolean(line.meta.dictation);
}

function awaitsTranscript(services: Services, line: Message): boolean {
  if (!isPersonTextLine(line) || line.state !== 'final' || line.silent || hasText(line)) return false;
  const recording = line.attachments.find(({ mime }) => isAudioOrVideo(mime));
  if (!recording) return false;
  const { files } = services;
  try {
    // A file that is not on this disk yet is transcribed on the PC it comes from.
    if (!existsSync(files.path(recording.fileId)))
      return files.get(recording.fileId) !== undefined || line.authorId !== humanId;
    return services.stt.state() === 'ready';
  } catch {
    return false;
  }
}
