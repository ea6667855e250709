import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { lastingWords } from '../../../visibility/whose-words.ts';
import { PingPongBrake } from './ping-pong-brake.ts';

const pauseTexts = {
  rate: 'Agent replies paused: message rate limit',
  ping_pong: 'Agent replies paused: back-and-forth without work in between',
};

/** The two brakes of every chat, and what the chat hears when one of them grips. */
export class LoopGuard {
  readonly #agents = new PingPongBrake({ perMinute: 20, pingPongTurns: 8, discussionTurns: 12 });
  readonly #contacts = new PingPongBrake({ perMinute: 10, pingPongTurns: 1000, discussionTurns: Infinity });

  constructor(private readonly services: Services) {}

  /** False when the line may wake nobody. */
  agentLine(line: Message, progress: boolean): boolean {
    return this.#passes(this.#agents, line, progress);
  }

  /** A line that another PC has let through or stopped. */
  noteAgentLine({ conversationId, authorId, createdAt }: Message, progress: boolean): void {
    this.#agents.count(conversationId, authorId, createdAt, progress);
  }

  /** Another PC has paused the chat, and said so in this line. */
  notePause({ conversationId, meta: { status } }: Message): void {
    const reason = status?.details?.guard;
    if (reason === 'rate' || reason === 'ping_pong') this.#agents.pause(conversationId, reason);
  }

  contactLine(line: Message): boolean {
    return this.#passes(this.#contacts, line, false);
  }

  progress(chatId: string): void {
    this.#agents.reset(chatId);
  }

  personLine(chatId: string): void {
    this.#agents.reset(chatId);
    this.#contacts.reset(chatId);
  }

  #passes(brake: PingPongBrake, line: Message, progress: boolean): boolean {
    const { conversationId, authorId } = line;
    const verdict = brake.agentMessage(conversationId, authorId, this.services.clock.now(), progress);
    if (verdict === 'ok' || verdict === 'paused') return verdict === 'ok';
    this.services.log.warn('loop guard paused chat', { conversationId, verdict });
    this.services.chats.status(conversationId, {
      type: 'note',
      text: pauseTexts[verdict],
      details: { guard: verdict },
    });
    if (verdict === 'ping_pong') this.#askLead(line, brake.pair(conversationId));
    return false;
  }

  #askLead(line: Message, pair: string[]): void {
    const { conversationId } = line;
    const lead = this.services.chats.lead(conversationId);
    if (lead === undefined || pair.includes(lead)) return;
    const names = joinNames(pair.map((id) => knownMemberName(this.services, id) ?? id));
    this.services.wakes.wake({
      agentId: lead,
      reason: 'review',
      wokenBy: lastingWords(wordsOfLine(this.services, line)),
      conversationId,
      coalesceKey: `guard:${conversationId}`,
      note: `${names} answered each other here again and again with no work between the lines – I see what they are missing and settle it in this chat.`,
    });
  }
}

/** "Mara", "Mara and Ben", "Mara, Ben and Ida". */
function joinNames(names: readonly string[]): string {
  return names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}
