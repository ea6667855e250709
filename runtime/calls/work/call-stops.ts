import { workStopHoldMs } from '../../../common/calls/call-constants.ts';
import { humanId } from '../../../common/ids.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { LiveCallState } from '../../../common/records/call.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { asLines } from '../../org/agent-texts/wording.ts';
import { personName } from '../../org/member-names.ts';
import type { Services } from '../../services.ts';
import { workEverywhere } from '../../turns/agent-activity.ts';
import type { WorkLines } from '../words/work-lines.ts';
import { type CallAtWork, callWakeKey, type LiveCalls } from './call-at-work.ts';
import type { CallBridge } from './call-bridge.ts';
import { withAnswers, wordsInCall } from './call-speakers.ts';
import { callView } from './call-view.ts';
import { endedWhileStopped, keepStops, leaveStopped } from './kept-stops.ts';
import { type ResumeHow, resumeNote } from './resume-note.ts';
import { chatOfTurn, type StoppedWork, stopTurn, withTurn } from './stopped-work.ts';

export const stoppedRules =
  'My work is stopped. My whole answer is one word, "Stopped." ("Gestoppt." in German) – nothing else – and I listen until they have explained.';
const saidElsewhere = 'All this was said in the call of another chat: I go by it here, and repeat none of it.';
const holdEnded = 'Hold ended after 10 min – the stopped work stays paused until someone continues it.';
const movedWhileStopped = 'The call moved to another PC: the work stays stopped – Continue in the chat.';

interface StopsNeeds {
  calls: LiveCalls;
  bridge: Pick<CallBridge, 'handOver'>;
  timers: Timers;
  digest: WorkLines;
  /** The standing instructions of the voice under that key. */
  rules(call: CallAtWork, key: string): string;
}

/** Who stops. Without `may`, all chats are theirs. */
export interface Stopper {
  id: string;
  may?(conversationId: string): boolean;
}

interface Stop {
  conversationId: string;
  /** By agent. */
  work: Map<string, StoppedWork>;
  timer: unknown;
}

/** The person stops the agents' work during a call, explains, and lets it go on. */
export class CallStops {
  readonly #stops = new Map<string, Stop>();

  constructor(
    private readonly services: Services,
    private readonly needs: StopsNeeds,
  ) {}

  /** Gives the agents whose work is stopped, once their turns have ended. */
  async stop(
    call: CallAtWork,
    by: NonNullable<LiveCallState['stop']>['by'],
    stopper: Stopper = { id: humanId },
  ): Promise<string[]> {
    const { services, needs } = this;
    needs.calls.silence(call);
    const running = this.#running(call, stopper);
    const waiting = this.#waiting(call, stopper);
    if (running.length === 0 && waiting.length === 0) return [];

    const work = this.#stops.get(call.id)?.work ?? new Map<string, StoppedWork>();
    for (const turn of running) {
      const { agentId } = turn;
      const doing = needs.digest.line(agentId, call.agent(agentId)?.name ?? '') ?? '';
      work.set(agentId, withTurn(services, turn, work.get(agentId), doing));
    }
    const nothingYet = { conversationId: call.state.conversationId, ran: false, parts: [], doing: '' };
    for (const agentId of waiting) {
      const given = services.wakes.list(agentId).find(({ coalesceKey }) => coalesceKey === callWakeKey(call.id));
      const wokenBy = given?.wokenBy ?? wordsInCall(call);
      if (!work.has(agentId)) work.set(agentId, { agentId, ...nothingYet, wokenBy });
    }
    for (const agentId of work.keys()) services.dispatcher.hold(agentId, holdKey(call), workStopHoldMs + minuteMs);
    const places = new Map(running.map((turn) => [[turn.agentId, chatOfTurn(turn) ?? turn.runId].join(' '), turn]));
    const ends = [...places.values()].map((turn) =>
      guardedAsync(services.log, 'call stop failed', () => stopTurn(services, turn, stopper.id), {
        agentId: turn.agentId,
      }),
    );
    needs.timers.clear(this.#stops.get(call.id)?.timer);
    const { conversationId } = call.state;
    this.#stops.set(call.id, {
      conversationId,
      work,
      timer: needs.timers.set(() => this.#giveUp(call, holdEnded), workStopHoldMs),
    });
    this.#keep();
    this.#show(call, by, work);
    await Promise.all(ends);
    return [...work.keys()];
  }

  /** Wakes the stopped agents, and gives them. `person`: the name of who lets them go on, unless that is the owner. */
  resume(call: CallAtWork, how: ResumeHow, text = '', person = personName(this.services)): string[] {
    const { services, needs } = this;
    const stop = this.#stops.get(call.id);
    const stoppedAt = call.state.stop?.at;
    if (!stop || stoppedAt === undefined) return [];
    // Before their lanes are free, or a wake from before the stop could start them without the note.
    for (const work of stop.work.values()) {
      const { agentId, conversationId, taskId, wokenBy } = work;
      const { time } = callView(services, call, agentId);
      const note = resumeNote(work, stoppedAt, { how, text: services.secrets.redact(text) }, { person, time });
      const coalesceKey = `call-resume:${call.id}:${agentId}`;
      const whose = withAnswers(wokenBy, call.lines);
      const wake = { agentId, reason: 'manual', conversationId, taskId, coalesceKey, wokenBy: whose } as const;
      const isElsewhere = conversationId !== undefined && conversationId !== call.state.conversationId;
      const queue = (unseen: string) =>
        services.wakes.wake({ ...wake, note: asLines([note, unseen, isElsewhere && saidElsewhere]) });
      guarded(services.log, 'call resume wake failed', () => needs.bridge.handOver(call, agentId, queue), { agentId });
    }
    this.#lift(call);
    if (needs.calls.has(call)) this.#instruct(call, (key) => needs.rules(call, key));
    return [...stop.work.keys()];
  }

  /** The call closes; not `ended`: it goes on on another PC. Gives the agents whose stopped work is taken care of. */
  ended(call: CallAtWork, ended: boolean): string[] {
    // The other PC knows nothing of the stop: there, it is continued in the chat.
    if (!ended) return this.#giveUp(call, movedWhileStopped);
    if (call.linesAfterStop === 0) return this.#giveUp(call, endedWhileStopped);
    const own = call.lines.filter(({ who, source }) => who === 'person' && source !== undefined);
    const explained = own.slice(-call.linesAfterStop).map(({ text }) => text);
    return this.resume(call, 'call ended', explained.join(' '));
  }

  #running(call: CallAtWork, { may }: Stopper): LiveActivity[] {
    return workEverywhere(this.services).filter((turn) => {
      const chatId = chatOfTurn(turn);
      return call.agent(turn.agentId)?.role === 'in' && (!may || (chatId !== undefined && may(chatId)));
    });
  }

  /** Those that the call gave something to do, and that have not begun. */
  #waiting(call: CallAtWork, { may }: Stopper): string[] {
    if (may?.(call.state.conversationId) === false) return [];
    const ids = call.withRole('in').map(({ agentId }) => agentId);
    return ids.filter((agentId) => this.services.wakes.hasKey(agentId, callWakeKey(call.id)));
  }

  #show(call: CallAtWork, by: NonNullable<LiveCallState['stop']>['by'], work: Stop['work']): void {
    const at = this.services.clock.now();
    this.#instruct(call, () => stoppedRules);
    call.linesAfterStop = 0;
    call.stops.push(at);
    const doing = Object.fromEntries([...work.values()].map((one) => [one.agentId, one.doing]));
    const agents = call.state.agents.map((agent) => (work.has(agent.agentId) ? { ...agent, held: true } : agent));
    call.change({ stop: { at, by, agents: [...work.keys()], doing }, agents }, true);
  }

  /** The work stays stopped. */
  #giveUp(call: CallAtWork, text: string): string[] {
    const agentIds = [...(this.#stops.get(call.id)?.work.keys() ?? [])];
    if (agentIds.length === 0) return [];
    const { conversationId } = call.state;
    leaveStopped(this.services, { callId: call.id, conversationId, agentIds }, text);
    this.#lift(call);
    return agentIds;
  }

  #lift(call: CallAtWork): void {
    const stop = this.#stops.get(call.id);
    if (!stop) return;
    this.needs.timers.clear(stop.timer);
    this.#stops.delete(call.id);
    this.#keep();
    for (const agentId of stop.work.keys()) this.services.dispatcher.release(agentId, holdKey(call));
    call.linesAfterStop = 0;
    const agents = call.state.agents.map(({ held, ...agent }) => agent);
    call.change({ stop: undefined, agents }, this.needs.calls.has(call));
  }

  #keep(): void {
    const kept = [...this.#stops].map(([callId, { conversationId, work }]) => ({
      ...{ callId, conversationId },
      agentIds: [...work.keys()],
    }));
    guarded(this.services.log, 'call stops not kept', () => keepStops(this.services, kept));
  }

  #instruct(call: CallAtWork, rulesFor: (key: string) => string): void {
    for (const [key, voice] of call.voices)
      guarded(this.services.log, 'call voice instructions not sent', () => voice.redirect(rulesFor(key)), {
        callId: call.id,
      });
  }
}

function holdKey({ id }: CallAtWork): string {
  return `call-stop:${id}`;
}
