import { withGiven } from '../../../common/calls/record-changes.ts';
import { heldSince } from '../../../common/calls/record-devices.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { noteAnswered } from '../../turns/input/answered-line.ts';
import { answersIn, colleaguesIn, lastingWords, type WhoseWords } from '../../visibility/whose-words.ts';
import type { LineInCall } from '../words/call-line-text.ts';
import { handedOver } from '../words/handed-over.ts';
import { type CallAtWork, type LiveCalls, nextSeqOf } from './call-at-work.ts';
import { isHeard, mayFollowCall } from './call-speakers.ts';
import { type CallMode, callSection, deliveryNote } from './call-texts.ts';
import { callView } from './call-view.ts';
import { LineDeliveries } from './line-deliveries.ts';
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
    const text = callSection(call.state, agentId, unseenNow, callView(services, call, agentId), now);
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
    const isNew = (line: LineInCall) => line.seq >= from && line.at >= heldSince(call.record) && isHeard(line);
    return call.lines.flatMap((line) => (isNew(line) && line.messageId ? line.messageId : []));
  }

  #endQuiet({ id }: CallAtWork): void {
    this.needs.timers.clear(this.#quiet.get(id));
    this.#quiet.delete(id);
  }
}
