import { workStopHoldMs } from '../../../common/calls/call-constants.ts';
import { withStop, withStopLeft } from '../../../common/calls/record-changes.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { humanId } from '../../../common/ids.ts';
import { listPortion } from '../../../common/portion.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { CallRecord, CallStop, CallStoppedWork } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { hasEnded } from '../../../common/records/split.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { asLines } from '../../../common/text/wording.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { dropOrders, isOrderWaiting, waitingOrders } from '../../org/delivery/call-orders.ts';
import { callOfWake, callWakeKey } from '../../org/delivery/wake-keys.ts';
import { chatsOfTask } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { workEverywhere } from '../../turns/agent-activity.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { stopChatWork } from '../../turns/stop-chat-work.ts';
import { wasBegun } from '../../turns/ways-back.ts';
import { colleagueReadsFrom } from '../../visibility/chat-access.ts';
import { nameHere } from '../../visibility/member-names.ts';
import { besideTurn } from '../../visibility/turn-now.ts';
import {
  colleaguesIn,
  joinedWords,
  lastingWords,
  nobodysWords,
  ownersWords,
  storedWords,
  type WhoseWords,
} from '../../visibility/whose-words.ts';
import { endBegunWork } from '../../work-stop/end-stopped-work.ts';
import { wasThere } from '../hub/attendance.ts';
import type { CallRow } from '../log/call-rows.ts';
import { handedOver } from '../words/handed-over.ts';
import type { WorkLines } from '../words/work-lines.ts';
import type { CallAtWork, LiveCalls } from './call-at-work.ts';
import { withAnswers, wordsInCall } from './call-speakers.ts';
import type { CallToAgents } from './call-to-agents.ts';
import { type CallView, callView } from './call-view.ts';

export const stoppedRules =
  'My work is stopped. My whole answer is one word, "Stopped." ("Gestoppt." in German) – nothing else – and I listen until they have explained.';
const saidElsewhere = 'All this was said in the call of another chat: I go by it here, and repeat none of it.';
const endedWhileStopped = 'The call ended: the work stays stopped – Continue in the chat.';
const holdEnded = 'Hold ended after 10 min – the stopped work stays paused until someone continues it.';

interface StopsNeeds {
  calls: LiveCalls;
  toAgents: Pick<CallToAgents, 'handOver'>;
  timers: Timers;
  digest: WorkLines;
  /** The standing instructions of the voice under that key. */
  rules(call: CallAtWork, key: string): string;
}

/** Who lets the work go on, by the name that its agents read, unless that is the owner. */
export interface Resumer {
  whose: WhoseWords;
  name?: string;
}

/**
 * Somebody stops the agents' work during a call, explains, and lets it go on. Whichever way they say so, what they may stop
 * and let go on is the work of the chats that are open to them.
 */
export class CallStops {
  readonly holds: StopHolds;
  /** By call: the stop that stands there, and what runs out when nobody lets the work go on. */
  readonly #standing = new Map<string, { at: number; timer: unknown }>();

  constructor(
    private readonly services: Services,
    private readonly needs: StopsNeeds,
  ) {
    this.holds = new StopHolds(services);
  }

  /** Gives the agents whose work is stopped. `ended` comes once their turns have. */
  stop(call: CallAtWork, by: CallStop['by'], whose: WhoseWords): { stopped: string[]; ended: Promise<unknown> } {
    const { services, needs } = this;
    needs.calls.silence(call);
    const running = this.#running(call, whose);
    const waiting = this.#waiting(call, whose);
    const begun = this.#begun(call, whose);
    if (running.length + waiting.length + begun.length === 0) return { stopped: [], ended: Promise.resolve() };

    const before = stoppedNow(call);
    const work = new Map(before?.work.map((one) => [one.agentId, one]));
    for (const turn of running) {
      const { agentId } = turn;
      const doing = needs.digest.line(agentId, call.agent(agentId)?.name ?? '') ?? '';
      work.set(agentId, withTurn(services, turn, work.get(agentId), doing));
    }
    const nothingYet = { conversationId: call.state.conversationId, ran: false, parts: [], doing: '' };
    for (const agentId of waiting) {
      const [first = wordsInCall(call), ...more] = waitingOrders(services, agentId, call.id).map(
        (wake) => wake.wokenBy,
      );
      const wokenBy = lastingWords(joinedWords(first, ...more));
      if (!work.has(agentId)) work.set(agentId, { agentId, ...nothingYet, wokenBy });
    }
    for (const { agentId, chatId, wake } of begun) {
      const wokenBy = lastingWords(storedWords(wake.wokenBy) ?? nobodysWords);
      const nothingElse = {
        agentId,
        conversationId: chatId,
        taskId: wake.taskId,
        ran: true,
        parts: [],
        doing: '',
        wokenBy,
      };
      const known: CallStoppedWork = work.get(agentId) ?? nothingElse;
      work.set(agentId, { ...known, begun: [...new Set([...(known.begun ?? []), chatId])] });
    }
    const stop = { ...before, at: services.clock.now(), by, work: [...work.values()], explained: 0 };
    call.write((record) => withStop(record, stop));
    this.follow(call);
    const places = new Map(running.map((turn) => [[turn.agentId, chatOfTurn(turn) ?? turn.runId].join(' '), turn]));
    const [stopper = humanId] = colleaguesIn(whose);
    const ended = Array.from(places.values(), (turn) =>
      guardedAsync(services.log, 'call stop failed', () => stopTurn(services, turn, stopper), {
        agentId: turn.agentId,
      }),
    );
    return { stopped: [...work.keys()], ended: Promise.all(ended) };
  }

  /** Wakes the stopped agents, and gives them: none while some of their work is not for that person to let go on. */
  resume(
    call: CallAtWork,
    how: ResumeHow,
    said: string | ((agentId: string) => string) = '',
    { whose, name }: Resumer = { whose: ownersWords },
  ): string[] {
    const { services, needs } = this;
    const stop = stoppedNow(call);
    const chats = stop?.work.flatMap(({ conversationId, begun = [] }) => [conversationId, ...begun]);
    if (!stop || !chats?.every((chatId) => this.#may(whose, chatId))) return [];
    const person = name ?? nameHere(services);
    // Before their lanes are free, or a wake from before the stop could start them without the note.
    for (const work of stop.work) {
      const { agentId, conversationId, taskId } = work;
      const { time } = callView(services, call, agentId);
      const text = services.secrets.redact(typeof said === 'string' ? said : said(agentId));
      const note = resumeNote(work, stop.at, { how, text }, { person, time });
      const coalesceKey = `call-resume:${call.id}:${agentId}`;
      const whose = withAnswers(wordsOfWork(work), call.lines);
      const wake = { agentId, reason: 'manual', conversationId, taskId, coalesceKey, wokenBy: whose } as const;
      const isElsewhere = conversationId !== undefined && conversationId !== call.state.conversationId;
      const queue = (unseen: string) =>
        services.wakes.wake({ ...wake, note: asLines([note, unseen, isElsewhere && saidElsewhere]) });
      guarded(services.log, 'call resume wake failed', () => needs.toAgents.handOver(call, agentId, queue), {
        agentId,
      });
    }
    this.#begin(call, stop);
    call.write(({ stop: _, ...record }) => record);
    this.follow(call);
    return stop.work.map(({ agentId }) => agentId);
  }

  /** Does what follows from what the record says is stopped, whichever PC wrote that. */
  follow(call: CallAtWork): void {
    const { services, needs } = this;
    this.holds.follow(call.record);
    const stop = stoppedNow(call);
    if (this.#standing.get(call.id)?.at === stop?.at) return;
    this.#forget(call);
    if (needs.calls.has(call)) this.#instruct(call, stop ? () => stoppedRules : (key) => needs.rules(call, key));
    if (!stop) return;
    const waitMs = Math.max(0, stop.at + workStopHoldMs - services.clock.now());
    const timer = needs.timers.set(() => this.#giveUp(call, holdEnded), waitMs);
    this.#standing.set(call.id, { at: stop.at, timer });
  }

  /** The record of a call reads otherwise now. Another PC may tell of a stop when the call has long ended here. */
  changed({ row, record }: CallRow): void {
    const { pcs, calls } = this.services;
    const call = this.needs.calls.get(record.id);
    if (call) this.follow(call);
    if (call || record.endedAt === undefined || !stoppedNow({ record }) || !pcs.isThisPc(record.pc)) return;
    calls.log.rows.update(row.id, withStopLeft);
    this.#tell(row.conversationId, endedWhileStopped);
  }

  /** The call is over, or goes on on another PC, which takes up what is stopped. Gives the agents that are taken care of. */
  ended(call: CallAtWork, ended: boolean): string[] {
    this.#forget(call);
    const { explained = 0 } = stoppedNow(call) ?? {};
    if (!ended) return [];
    if (explained === 0) return this.#giveUp(call, endedWhileStopped);
    const own = call.lines.filter(({ who, source }) => who === 'person' && source !== undefined);
    const explanation = own.slice(-explained);
    const saidTo = (agentId: string) =>
      explanation.filter(({ at }) => wasThere(call.record.attendance, agentId, at)).map(({ text }) => text);
    return this.resume(call, 'call ended', (agentId) => saidTo(agentId).join(' '));
  }

  /** What the voices took on while the work was stopped. */
  #begin(call: CallAtWork, { given = [] }: CallStop): void {
    const { wakes, log } = this.services;
    const { conversationId } = call.state;
    for (const { agentId, text, wokenBy } of given) {
      const note = `My voice took this on in the live call while the work was stopped: ${text}`;
      const whose = storedWords(wokenBy) ?? nobodysWords;
      const wake = { agentId, reason: 'message', conversationId, note, wokenBy: whose } as const;
      guarded(log, 'call wake failed', () => wakes.wake({ ...wake, coalesceKey: callWakeKey(call.id) }), { agentId });
    }
  }

  #may(whose: WhoseWords, chatId: string | undefined): boolean {
    const { db } = this.services;
    const reads = (id: string) => chatId !== undefined && colleagueReadsFrom(db, id, chatId) !== undefined;
    return colleaguesIn(whose).every(reads);
  }

  #running(call: CallAtWork, whose: WhoseWords): LiveActivity[] {
    const isIn = ({ agentId }: LiveActivity) => call.agent(agentId)?.role === 'in';
    return workEverywhere(this.services).filter((turn) => isIn(turn) && this.#may(whose, chatOfTurn(turn)));
  }

  /** Those that the call gave something to do, and that have not begun. */
  #waiting(call: CallAtWork, whose: WhoseWords): string[] {
    if (!this.#may(whose, call.state.conversationId)) return [];
    const ids = call.withRole('in').map(({ agentId }) => agentId);
    return ids.filter((agentId) => isOrderWaiting(this.services, agentId, call.state));
  }

  /** What they would take up again by themselves in a while. No turn shows of it. */
  #begun(call: CallAtWork, whose: WhoseWords): BegunWork[] {
    const own = call.withRole('in').flatMap(({ agentId }) => begunWork(this.services, agentId));
    return own.filter(({ chatId, wake }) => callOfWake(wake.coalesceKey)?.id !== call.id && this.#may(whose, chatId));
  }

  /** The work stays stopped. */
  #giveUp(call: CallAtWork, text: string): string[] {
    const stop = stoppedNow(call);
    if (!stop) return [];
    call.write(withStopLeft);
    this.follow(call);
    this.#tell(call.state.conversationId, text);
    return stop.work.map(({ agentId }) => agentId);
  }

  #tell(chatId: string, text: string): void {
    const { chats, log } = this.services;
    guarded(log, 'call stop line not posted', () => chats.status(chatId, { type: 'note', text }));
  }

  #forget({ id }: CallAtWork): void {
    this.needs.timers.clear(this.#standing.get(id)?.timer);
    this.#standing.delete(id);
  }

  #instruct(call: CallAtWork, rulesFor: (key: string) => string): void {
    for (const [key, voice] of call.voices)
      guarded(this.services.log, 'call voice instructions not sent', () => voice.redirect(rulesFor(key)), {
        callId: call.id,
      });
  }
}

function stoppedNow({ record: { stop } }: Pick<CallAtWork, 'record'>): CallStop | undefined {
  return stop?.left ? undefined : stop;
}

const doingChars = 200;
const shownParts = 12;

type ResumeHow = 'word' | 'button' | 'typed' | 'voice' | 'call ended';

/** What a stopped agent reads when its work goes on. */
function resumeNote(
  { ran, parts, doing }: CallStoppedWork,
  stoppedAt: number,
  { how, text }: { how: ResumeHow; text: string },
  { person, time }: Pick<CallView, 'person' | 'time'>,
): string {
  const stopped = `My voice stopped me at ${time(stoppedAt)}`;
  const left = doing
    ? `(I was running: ${briefly(doing)} – check what it left half done)`
    : '(check what my stopped turn left half done)';
  const { items, rest } = listPortion(parts, shownParts, (left) => `${left} more`);
  const titles = presentTexts([...items.map((title) => inQuotes(title)), rest]);
  return asLines([
    ran ? `${stopped} ${left}.` : `${stopped}, before I had started on what was handed to me.`,
    titles.length > 0 && `My parts ${titles.join(', ')} were stopped too – I start them again if the work goes on.`,
    whyGoOn(how, person, text),
  ]);
}

function whyGoOn(how: ResumeHow, person: string, text: string): string {
  const said = text.trim() && inQuotes(handedOver(text), Infinity);
  if (said && how === 'typed') return `Then ${person} wrote in the call's chat: ${said}`;
  if (said && how === 'voice') return `My voice judged their explanation complete and passes on: ${said}`;
  if (how === 'call ended') return `Then ${person} explained and ended the call${said ? `: ${said}` : '.'}`;
  const by = { button: 'the Continue button', word: 'a resume word', typed: 'typed', voice: 'voice' }[how];
  return `Then ${person} let me go on (${by}).`;
}

function briefly(text: string): string {
  return inQuotes(text, doingChars).slice(1, -1);
}

function chatOfTurn({ conversationId, chats }: LiveActivity): string | undefined {
  return conversationId ?? chats?.[0];
}

/** Adds a running turn to what was stopped of its agent so far, whose first chat and task stay. */
function withTurn(
  services: Services,
  turn: LiveActivity,
  known: CallStoppedWork | undefined,
  doing: string,
): CallStoppedWork {
  const { agentId, runId, split } = turn;
  const conversationId = chatOfTurn(turn);
  const groups = conversationId ? services.splits.list({ agentId, conversationId, active: true }) : [];
  const parts = groups.flatMap(({ splits }) => splits.filter((part) => !hasEnded(part)).map(({ title }) => title));
  const taskId = turn.taskId ?? groups.find(({ id }) => id === split?.groupId)?.taskId;
  const place = known?.ran ? known : { conversationId, taskId };
  const words = wordsOfTurn(services, runId);
  return {
    agentId,
    conversationId: place.conversationId,
    taskId: place.taskId,
    ran: true,
    begun: known?.begun,
    parts: [...new Set([...(known?.parts ?? []), ...parts])],
    doing: known?.doing || doing,
    // It goes on later, and perhaps on another PC.
    wokenBy: lastingWords(known ? joinedWords(wordsOfWork(known), words) : words),
  };
}

function wordsOfWork({ wokenBy }: CallStoppedWork): WhoseWords {
  return storedWords(wokenBy) ?? nobodysWords;
}

interface BegunWork {
  agentId: string;
  chatId: string;
  wake: Wake;
}

function begunWork(services: Services, agentId: string): BegunWork[] {
  return services.wakes.waiting([agentId]).flatMap((wake) => {
    const chatId = wake.conversationId ?? chatsOfTask(services, wake.taskId ?? '')[0];
    return chatId !== undefined && wasBegun(wake) ? { agentId, chatId, wake } : [];
  });
}

/** Ends once the turn has. */
async function stopTurn(services: Services, turn: LiveActivity, by: string): Promise<void> {
  const chatId = chatOfTurn(turn);
  if (chatId) await stopChatWork(services, chatId, turn.agentId, by, true);
  else await services.turns.cancelRun(turn.runId, { by, at: services.clock.now(), kind: 'turn' });
}

type Held = Pick<CallStoppedWork, 'agentId' | 'conversationId' | 'begun'>;

/** The PC that stopped it may not have known what waits here, in the chat where the agent was at work. */
function begunIn(services: Services, { agentId, conversationId, begun = [] }: Held): BegunWork[] {
  return begunWork(services, agentId).filter(({ chatId }) => chatId === conversationId || begun.includes(chatId));
}

/** While a call's record says that work is stopped, its agents begin nothing: on the PC where they work, whoever holds the call. */
class StopHolds {
  /** By call. */
  readonly #held = new Map<string, Held[]>();
  readonly #unfollow: (() => void)[];

  constructor(private readonly services: Services) {
    const { bus } = services;
    const take = (line: Message) => this.#take(line);
    this.#unfollow = [bus.on('message.created', take), bus.on('message.updated', take)];
  }

  /** At start-up: calls that another PC holds may have work here stopped. */
  seed(): void {
    const since = this.services.clock.now() - hourMs;
    for (const line of this.services.chats.messageStore.openCallRows(since)) this.#take(line);
  }

  follow({ id, stop }: CallRecord): void {
    const { dispatcher, wakes, clock, agents } = this.services;
    const key = `call-stop:${id}`;
    // What the call gave somebody here may be known to no other PC.
    const given = stop ? agents.list().filter((agent) => waitingOrders(this.services, agent.id, id).length > 0) : [];
    const { work = [] } = stop ?? {};
    const others = given.filter((agent) => !work.some(({ agentId }) => agentId === agent.id));
    const stopped = [...work, ...others.map((agent): Held => ({ agentId: agent.id }))];
    const leftMs = stop && !stop.left ? stop.at + workStopHoldMs + minuteMs - clock.now() : 0;
    if (leftMs > 0) {
      this.#held.set(id, stopped);
      for (const { agentId } of stopped) dispatcher.hold(agentId, key, leftMs);
      return;
    }
    if (stop?.left)
      for (const one of stopped) {
        dropOrders(this.services, one.agentId, id);
        // The record is heard of again later, when the agent may have begun something else there.
        const chats = begunIn(this.services, one).flatMap(({ chatId, wake }) =>
          wake.createdAt <= stop.at ? chatId : [],
        );
        for (const chatId of new Set(chats)) endBegunWork(this.services, { agentId: one.agentId, chatId });
      }
    for (const one of this.#held.get(id) ?? []) {
      const { agentId } = one;
      const begun = begunIn(this.services, one).map(({ wake }) => wake);
      // What had failed and waits to be tried again goes on with the rest, in one turn: else it would be done twice.
      const waiting = [...waitingOrders(this.services, agentId, id), ...begun];
      // Whoever lets it go on, it is for whom it was.
      besideTurn(() => {
        for (const wake of waiting) wakes.wake({ ...wake, note: undefined, dueAt: undefined });
      });
      dispatcher.release(agentId, key);
    }
    this.#held.delete(id);
  }

  stop(): void {
    for (const unfollow of this.#unfollow) unfollow();
  }

  #take(line: Message): void {
    const record = callRecordOf(line);
    if (record) this.follow(record);
  }
}
