import { asText } from '../../../../common/json.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Run } from '../../../../common/records/run.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { isFromOutside } from '../../../turns/dispatch/from-outside.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { colleaguesBehind } from '../../../visibility/colleague-turn.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { whoHearsOfTrouble } from '../../../visibility/who-hears-of-trouble.ts';
import { lastingWords } from '../../../visibility/whose-words.ts';
import { type PauseReason, PingPongBrake } from './ping-pong-brake.ts';
import { hasWorkBehind } from './turn-news.ts';

const maxPerMinute = 20;

const pauses = {
  rate: {
    text: 'Agent replies paused: message rate limit.',
    why: `More than ${maxPerMinute} lines came in a minute`,
  },
  ping_pong: {
    text: 'Agent replies paused: back-and-forth without work in between.',
    why: 'They answered each other again and again, and meanwhile no file was changed and no step finished',
  },
};

/** The two brakes of every chat, and what is told when one of them grips. */
export class LoopGuard {
  readonly #agents = new PingPongBrake({ perMinute: maxPerMinute, pingPongTurns: 8, discussionTurns: 12 });
  readonly #contacts = new PingPongBrake({ perMinute: 10, pingPongTurns: 1000, discussionTurns: Infinity });
  readonly #words: PersonsWords;
  /** The chats in which lines came too fast since a person wrote there, of which they know. */
  readonly #floods = new Set<string>();

  constructor(private readonly services: Services) {
    this.#words = new PersonsWords(services);
  }

  /** False when the line may wake nobody. */
  agentLine(line: Message): boolean {
    return this.#passes(this.#agents, line, this.#beginsAnew(line));
  }

  /** A line that another PC has let through or stopped. */
  noteAgentLine(line: Message): void {
    const { conversationId, authorId, runId, createdAt } = line;
    const beginsAnew = this.#beginsAnew(line);
    // Of a turn there that is not known here yet, work is assumed.
    const isUnknown = runId !== undefined && !this.services.runs.get(runId);
    this.#agents.count(conversationId, authorId, createdAt, beginsAnew || isUnknown);
  }

  /** Another PC has paused the chat, and said so in this line. */
  notePause({ conversationId, meta: { status } }: Message): void {
    const reason = status?.details?.guard;
    if (reason === 'rate' || reason === 'ping_pong') this.#agents.pause(conversationId, reason);
  }

  contactLine(line: Message): boolean {
    if (!this.#passes(this.#contacts, line, false)) return false;
    this.#spoken(line);
    return true;
  }

  progress(chatId: string): void {
    this.#agents.reset(chatId);
  }

  personLine(line: Message): void {
    this.#spoken(line);
    this.#contacts.reset(line.conversationId);
  }

  #spoken({ conversationId, meta }: Message): void {
    // What a script says in a person's name begins nothing anew elsewhere.
    if (meta.via !== 'script') this.#words.said(conversationId);
    this.#floods.delete(conversationId);
    this.#agents.reset(conversationId);
  }

  /** There is work behind the line, or a person has set it off. */
  #beginsAnew(line: Message): boolean {
    const { services } = this;
    const { conversationId, authorId, runId } = line;
    const didWork = runId !== undefined && hasWorkBehind(services, runId);
    const isOrdered = guarded(services.log, 'who set off a line is unknown', () => this.#words.arriveWith(line));
    if (didWork || isOrdered) return true;
    if (this.#settler(conversationId) === authorId) this.#agents.lift(conversationId);
    return false;
  }

  /** The lead of a paused chat, whose next line lets it go on, once. One of two who only answer each other can't settle it. */
  #settler(chatId: string): string | undefined {
    if (!this.#agents.awaitsLead(chatId)) return undefined;
    const pair = this.#agents.pair(chatId);
    const lead = this.services.chats.lead(chatId);
    return lead !== undefined && pair.length < 3 && pair.includes(lead) ? undefined : lead;
  }

  #passes(brake: PingPongBrake, line: Message, progress: boolean): boolean {
    const { conversationId, authorId } = line;
    const verdict = brake.agentMessage(conversationId, authorId, this.services.clock.now(), progress);
    if (verdict === 'ok' || verdict === 'paused') return verdict === 'ok';
    this.services.log.warn('loop guard paused chat', { conversationId, verdict });
    this.services.chats.status(conversationId, {
      type: 'note',
      text: `${pauses[verdict].text} They go on once a person writes here.`,
      details: { guard: verdict },
    });
    if (brake === this.#agents) this.#tellOfPause(line, verdict, brake.pair(conversationId));
    return false;
  }

  /** The chat may be one between agents, where nobody looks. */
  #tellOfPause(line: Message, reason: PauseReason, pair: readonly string[]): void {
    const { conversationId, authorId, runId = '' } = line;
    const { log, notifications } = this.services;
    const lead = this.#settler(conversationId);
    if (lead !== undefined) this.#askLead(line, lead, pair);
    if (reason === 'rate' && this.#floods.has(conversationId)) return;
    if (reason === 'rate') this.#floods.add(conversationId);
    const next = lead
      ? `${this.#nameOf(lead)} is asked to settle it. If that does not help, write to one of them.`
      : 'They go on once you write to one of them.';
    const notice = {
      kind: 'blocker',
      title: `${joinNames((pair.length > 0 ? pair : [authorId]).map((id) => this.#nameOf(id)))}: replies paused`,
      body: `${pauses[reason].why}. ${next}`,
      tag: `pause:${conversationId}`,
      conversationId,
    } as const;
    guarded(log, 'pause not told', () => {
      for (const person of whoHearsOfTrouble(this.services, colleaguesBehind(this.services, runId), { conversationId }))
        notifications.notify({ person }, notice);
    });
  }

  #askLead(line: Message, lead: string, pair: readonly string[]): void {
    const { conversationId } = line;
    const isIn = pair.includes(lead);
    const others = pair.filter((id) => id !== lead).map((id) => this.#nameOf(id));
    const who = joinNames(isIn ? [...others, 'I'] : others);
    this.services.wakes.wake({
      agentId: lead,
      reason: 'review',
      wokenBy: lastingWords(wordsOfLine(this.services, line)),
      conversationId,
      coalesceKey: `guard:${conversationId}`,
      note: `${who} answered each other here again and again with no work between the lines – I see what ${isIn ? 'we' : 'they'} are missing and settle it in this chat.`,
    });
  }

  #nameOf(id: string): string {
    return knownMemberName(this.services, id) ?? id;
  }
}

/** "Mara", "Mara and Ben", "Mara, Ben and Ida". */
function joinNames(names: readonly string[]): string {
  return names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}

/**
 * Which word of a person the newest lines of each chat go back to: the how many-th since the app started. Agents carry it from
 * chat to chat, and in each one it begins their exchange anew once, so that none goes on for ever by a single word.
 */
class PersonsWords {
  #count = 0;
  readonly #chats = new Map<string, number>();
  /** By agent: its newest turn that a person set off by something else than a line, such as a routine. */
  readonly #turns = new Map<string, { runId: string; nth: number }>();

  constructor(private readonly services: Services) {}

  said(chatId: string): void {
    this.#chats.set(chatId, ++this.#count);
  }

  /** Whether this agent's line is the first in its chat that goes back to such a word. */
  arriveWith({ conversationId, runId }: Message): boolean {
    const run = runId ? this.services.runs.get(runId) : undefined;
    const nth = run ? this.#newestBehind(run) : 0;
    if (nth <= (this.#chats.get(conversationId) ?? 0)) return false;
    this.#chats.set(conversationId, nth);
    return true;
  }

  #newestBehind(run: Run): number {
    const isOrdered = isFromOutside(this.services, { ...run, reason: run.trigger });
    const heard = this.#chatsBehind(run).map((id) => this.#chats.get(id) ?? 0);
    return Math.max(isOrdered ? this.#nthOf(run) : 0, ...heard);
  }

  #nthOf({ id: runId, agentId }: Run): number {
    const last = this.#turns.get(agentId);
    if (last?.runId === runId) return last.nth;
    this.#turns.set(agentId, { runId, nth: ++this.#count });
    return this.#count;
  }

  /** The turn's own, those whose lines came in while it ran, and the one in which its task was given. */
  #chatsBehind({ id, conversationId = '', taskId = '' }: Run): string[] {
    const { db, tasks } = this.services;
    const sql = `SELECT DISTINCT data ->> '$.conversationId' AS chatId FROM run_items
      WHERE run_id = ? AND kind = 'note' AND data ->> '$.steered'`;
    const steered = db.all(sql, [id]).map(({ chatId }) => asText(chatId));
    return [conversationId, tasks.repo.get(taskId)?.conversationId ?? '', ...steered];
  }
}
