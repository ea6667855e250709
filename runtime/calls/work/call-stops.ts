import { workStopHoldMs } from '../../../common/calls/call-constants.ts';
import { withStop, withStopLeft } from '../../../common/calls/record-changes.ts';
import { humanId } from '../../../common/ids.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { CallStop } from '../../../common/records/call.ts';
import { asLines } from '../../../common/text/wording.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { isOrderWaiting, waitingOrders } from '../../org/delivery/call-orders.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { workEverywhere } from '../../turns/agent-activity.ts';
import { colleagueReadsFrom } from '../../visibility/chat-access.ts';
import { nameHere } from '../../visibility/member-names.ts';
import {
  colleaguesIn,
  joinedWords,
  lastingWords,
  nobodysWords,
  ownersWords,
  storedWords,
  type WhoseWords,
} from '../../visibility/whose-words.ts';
import { wasThere } from '../hub/attendance.ts';
import type { CallRow } from '../log/call-rows.ts';
import type { WorkLines } from '../words/work-lines.ts';
import type { CallAtWork, LiveCalls } from './call-at-work.ts';
import { withAnswers, wordsInCall } from './call-speakers.ts';
import type { CallToAgents } from './call-to-agents.ts';
import { callView } from './call-view.ts';
import { type ResumeHow, resumeNote } from './resume-note.ts';
import { StopHolds } from './stop-holds.ts';
import { chatOfTurn, stopTurn, withTurn, wordsOfWork } from './stopped-work.ts';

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
    if (running.length === 0 && waiting.length === 0) return { stopped: [], ended: Promise.resolve() };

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
    if (!stop?.work.every(({ conversationId }) => this.#may(whose, conversationId))) return [];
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
