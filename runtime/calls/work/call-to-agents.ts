import { withGiven } from '../../../common/calls/record-changes.ts';
import { heldSince } from '../../../common/calls/record-devices.ts';
import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { endOrders, isOrderOver } from '../../org/delivery/call-orders.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { waitingTaskFor } from '../../tasks/work/waiting-task.ts';
import { noteAnswered } from '../../turns/input/answered-line.ts';
import type { Turn } from '../../turns/run/turn.ts';
import { answersIn, colleaguesIn, lastingWords, type WhoseWords } from '../../visibility/whose-words.ts';
import { callSection } from '../words/call-facts.ts';
import type { LineInCall } from '../words/call-line-text.ts';
import { handedOver } from '../words/handed-over.ts';
import { type CallAtWork, type LiveCalls, nextSeqOf } from './call-at-work.ts';
import {
  isSaidToAgents,
  mayEnterTurn,
  mayFollowCall,
  speakersOfLines,
  speakersOfWords,
  withAnswers,
  wordsInCall,
} from './call-speakers.ts';
import { type CallMode, deliveryNote, endBlock, type HandedOver } from './call-texts.ts';
import { callView } from './call-view.ts';
import { keepCallBlock } from './keep-call-block.ts';
import type { UnseenLines } from './unseen-lines.ts';

/** The person has stopped speaking for a moment. */
const quietMs = 700;

interface VoiceRead {
  text: string;
  mode: CallMode;
  whose: WhoseWords;
  /** The ids of the lines in which it was asked for, when the voice knows them. */
  asked?: readonly string[];
}

interface BridgeNeeds {
  calls: LiveCalls;
  timers: Timers;
  /** The voice took what the person said since a stop for leave to go on. */
  resume(call: CallAtWork, text: string): void;
}

/** Brings what is said in a call to the agents that work beside it: into a running turn, a new one, or the next. */
export class CallToAgents {
  readonly #quiet = new Map<string, unknown>();
  readonly #deliveries: LineDeliveries;
  /** The first line after those that a live voice has handed over. */
  readonly #handedOver = new WeakMap<CallAtWork, number>();

  constructor(
    private readonly services: Services,
    private readonly needs: BridgeNeeds,
    private readonly unseen: UnseenLines,
  ) {
    this.#deliveries = new LineDeliveries(services, needs.calls, unseen);
  }

  /** For the agent's prompt; empty outside calls. */
  section(agentId: string): string {
    const { services, unseen } = this;
    const [call] = this.needs.calls.ofAgent(agentId);
    const turn = services.turns.mainTurn(agentId);
    if (!call || (turn && !mayFollowCall(services, turn, call.state.conversationId))) return '';
    const now = services.clock.now();
    const seen = unseen.by(agentId, call);
    seen.beginPrompt(turn?.runId, now);
    const unseenNow = unseen.of(agentId, call);
    const answers = unseenNow.lines.flatMap(({ whose }) => answersIn(whose));
    if (turn) noteAnswered(services, turn.runId, answers);
    const view = callView(services, call, agentId);
    const { state } = call;
    const chatId = state.conversationId;
    const isHere = turn === undefined || turn.work.conversationId === chatId;
    const text = callSection({ services, chatId, agentId, state, unseen: unseenNow, view }, isHere);
    seen.next = nextSeqOf(call);
    return text;
  }

  /** A line was heard. */
  utterance(call: CallAtWork): void {
    this.#endQuiet(call);
    this.#quiet.set(
      call.id,
      this.needs.timers.set(() => this.answered(call), quietMs),
    );
  }

  /** A voice has said something or has ended its answer, or the person is done. */
  answered(call: CallAtWork): void {
    this.#endQuiet(call);
    this.#deliveries.deliver(call, () => ({ mode: 'next' }));
  }

  /** These are to answer now. `about`: what the switchboard expects of them. */
  addressed(call: CallAtWork, agentIds: readonly string[], about = ''): void {
    const text = about && `I can add this now: ${this.services.secrets.redact(about)}`;
    this.#deliveries.deliver(call, (agentId) => {
      if (!agentIds.includes(agentId)) return { mode: 'next' };
      return { mode: 'next', isAddressed: true, ...(text && { voiceRead: { text, mode: 'next' } }) };
    });
  }

  /** The person is there now for what the agent came to say. */
  speakUp(call: CallAtWork, agentId: string, { text: given, whose }: { text: string; whose: WhoseWords }): void {
    const text = handedOver(this.services.secrets.redact(given));
    const voiceRead = { text, mode: 'next' } as const;
    this.#deliveries.deliver(call, (id) =>
      id === agentId ? { mode: 'next', voiceRead, whose, asked: [] } : { mode: 'next' },
    );
  }

  /** The voice hands work to its agent, for those who speak to it. False when the call is not live here. */
  voiceRead(callId: string, agentId: string, { text: given, mode, whose, asked: known }: VoiceRead): boolean {
    const { calls, resume } = this.needs;
    const call = calls.get(callId);
    if (!call) return false;
    const asked = known ?? this.#newlyAsked(call);
    const text = handedOver(this.services.secrets.redact(given));
    const { stop } = call.state;
    if (stop) {
      const isExplained = call.record.stop?.explained && colleaguesIn(whose).length === 0;
      const order = { agentId, text, wokenBy: lastingWords(whose) };
      const now = this.services.clock.now();
      if (!isExplained || !stop.agents.includes(agentId)) call.write((record) => withGiven(record, order, now));
      if (isExplained) resume(call, text);
      return true;
    }
    if (call.agent(agentId)?.role !== 'in')
      calls.setRole(call, { agentId, role: 'in', by: 'gate', why: 'the voice handed work to it' });
    const voiceRead = { text, mode };
    this.#deliveries.deliver(call, (id) => (id === agentId ? { mode, voiceRead, whose, asked } : { mode: 'next' }));
    return true;
  }

  /** The lines that the agent has not seen, for the wake that lets its work go on. They count as seen once `queue` has stored it. */
  handOver(call: CallAtWork, agentId: string, queue: (text: string) => void): void {
    const { services, unseen } = this;
    const lines = unseen.of(agentId, call);
    const view = callView(services, call, agentId);
    const state = { ...call.state, stop: undefined };
    queue(lines.lines.length > 0 ? deliveryNote(state, lines, view, { mode: 'next', isWake: true }) : '');
    unseen.by(agentId, call).relayed(nextSeqOf(call));
  }

  /** The call is over here. */
  forget(call: CallAtWork): void {
    this.#endQuiet(call);
  }

  stop(): void {
    for (const timer of this.#quiet.values()) this.needs.timers.clear(timer);
    this.#quiet.clear();
  }

  /**
   * The lines said here that no voice has answered or handed over: a live one does not say what it goes by. Of words that are
   * still to come none is known, and the agent takes what they ask for as new.
   */
  #newlyAsked(call: CallAtWork): string[] {
    const answered = call.lines.findLast(({ who }) => who === 'voice')?.seq ?? -1;
    const from = Math.max(answered + 1, this.#handedOver.get(call) ?? 0);
    this.#handedOver.set(call, nextSeqOf(call));
    const isNew = (line: LineInCall) => line.seq >= from && line.at >= heldSince(call.record) && isSaidToAgents(line);
    return call.lines.flatMap((line) => (isNew(line) && line.messageId ? line.messageId : []));
  }

  #endQuiet({ id }: CallAtWork): void {
    this.needs.timers.clear(this.#quiet.get(id));
    this.#quiet.delete(id);
  }
}

interface Delivery {
  mode: CallMode;
  /** What the agent's voice hands to it. */
  voiceRead?: HandedOver['voiceRead'];
  /** The person wants an answer of it. */
  isAddressed?: boolean;
  /** Whose word the agent follows, when that is not who spoke last. */
  whose?: WhoseWords;
  /** The ids of the lines in which the voice was asked for it. */
  asked?: readonly string[];
}

interface Prepared extends Delivery {
  call: CallAtWork;
  agentId: string;
  unseen: HandedOver;
  /** When no turn takes the lines, they start one. */
  isPicked: boolean;
  whose: WhoseWords;
}

/** Brings the lines of a call to the agents in it while they work, each agent's one after the other. */
class LineDeliveries {
  readonly #last = new Map<string, Promise<unknown>>();

  constructor(
    private readonly services: Services,
    private readonly calls: LiveCalls,
    private readonly unseen: UnseenLines,
  ) {}

  deliver(call: CallAtWork, deliveryFor: (agentId: string) => Delivery): void {
    for (const { agentId } of call.withRole('in')) {
      const key = `${call.id} ${agentId}`;
      const deliver = () => this.#deliver(call, agentId, deliveryFor(agentId));
      const before = this.#last.get(key) ?? Promise.resolve();
      const done = before.then(() => guardedAsync(this.services.log, 'call lines not delivered', deliver, { agentId }));
      this.#last.set(key, done);
      void done.then(() => this.#last.get(key) === done && this.#last.delete(key));
    }
  }

  async #deliver(call: CallAtWork, agentId: string, delivery: Delivery): Promise<void> {
    const { turns, log } = this.services;
    const { mode, voiceRead, isAddressed } = delivery;
    const coalesceKey = callWakeKey(call.id, delivery.asked);
    if (!this.calls.has(call) || !isFree(call, agentId) || isOrderOver(this.services, { agentId, coalesceKey })) return;
    const unseen = { ...this.unseen.of(agentId, call), voiceRead };
    if (unseen.lines.length === 0 && !voiceRead) return;

    const isPicked = voiceRead !== undefined || isAddressed === true;
    const whose = withAnswers(delivery.whose ?? wordsInCall(call), unseen.lines);
    const prepared = { ...delivery, call, agentId, unseen, isPicked, whose };
    const [seen, next] = [this.unseen.by(agentId, call), nextSeqOf(call)];
    const turn = turns.mainTurn(agentId);
    const wasWorking = turn !== undefined && !turn.cut && !turn.stopped;
    const isTaken = turn !== undefined && (await this.#steerIn(turn, prepared));
    const wasStopped = wasWorking && turn.stopped !== undefined;
    if (!isTaken && (!isPicked || wasStopped || !isFree(call, agentId))) return;
    // Stored first: lines that count as seen and are in no wake would be lost.
    if (!isTaken) this.#wake(prepared);
    else endOrders(this.services, agentId, [{ coalesceKey }]);
    seen.relayed(next);
    if (isTaken || !turn || mode !== 'now') return;
    const urge = () => turns.offer(agentId, call.state.conversationId, 'important');
    await guardedAsync(log, 'urgent call line not delivered', urge, { agentId });
  }

  async #steerIn(turn: Turn, prepared: Prepared): Promise<boolean> {
    const { services } = this;
    const { call, agentId, unseen, mode, isPicked, whose } = prepared;
    const speakers = isPicked ? speakersOfWords(whose) : speakersOfLines(unseen.lines);
    const chatId = call.state.conversationId;
    if (!mayEnterTurn(services, turn, chatId, speakers)) return false;
    const seen = this.unseen.by(agentId, call);
    const from = seen.next;
    const retry = () => {
      // Whom the person stopped does not begin anew by itself.
      if (isPicked && !turn.stopped) this.#wake({ ...prepared, asked: undefined });
      else if (this.calls.has(call)) seen.handBack(from);
      else keepCallBlock(services, agentId, endBlock(unseen.lines, callView(services, call, agentId)));
    };
    const note = deliveryNote(call.state, unseen, callView(services, call, agentId), { mode, isWake: false });
    noteAnswered(services, turn.runId, answersIn(whose));
    const options = { pick: isPicked, byPerson: speakers.person, retry };
    const relay = () => services.turns.relay(agentId, chatId, note, mode, options);
    const isTaken = await guardedAsync(services.log, 'call lines did not enter the running turn', relay, { agentId });
    if (isTaken && mode === 'now') services.tools.cutWaits(turn.runId);
    return isTaken === true;
  }

  #wake({ call, agentId, unseen, mode, whose, asked }: Prepared): void {
    const { services } = this;
    const { conversationId } = call.state;
    services.wakes.wake({
      agentId,
      reason: 'message',
      conversationId,
      taskId: colleaguesIn(whose).length > 0 ? undefined : this.#taskWaitingOnOwner(conversationId, agentId),
      note: deliveryNote(call.state, unseen, callView(services, call, agentId), { mode, isWake: true }),
      coalesceKey: callWakeKey(call.id, asked),
      wokenBy: whose,
    });
  }

  #taskWaitingOnOwner(chatId: string, agentId: string): string | undefined {
    const { chats, tasks } = this.services;
    const chat = chats.get(chatId);
    return chat && waitingTaskFor(tasks, chatId, agentId, this.services.pcs.person(), isDirectChat(chat))?.id;
  }
}

/** It is in the call, and its work is not stopped. */
function isFree(call: CallAtWork, agentId: string): boolean {
  return call.agent(agentId)?.role === 'in' && !call.state.stop?.agents.includes(agentId);
}
