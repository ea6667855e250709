import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { endOrders, isOrderOver } from '../../org/delivery/call-orders.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { waitingTaskFor } from '../../tasks/work/waiting-task.ts';
import { noteAnswered } from '../../turns/input/answered-line.ts';
import type { Turn } from '../../turns/run/turn.ts';
import { answersIn, colleaguesIn, type WhoseWords } from '../../visibility/whose-words.ts';
import { type CallAtWork, type LiveCalls, nextSeqOf } from './call-at-work.ts';
import { mayEnterTurn, speakersOfLines, speakersOfWords, withAnswers, wordsInCall } from './call-speakers.ts';
import { type CallMode, deliveryNote, endBlock, type HandedOver } from './call-texts.ts';
import { callView } from './call-view.ts';
import { keepCallBlock } from './keep-call-block.ts';
import type { UnseenLines } from './unseen-lines.ts';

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
export class LineDeliveries {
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
    if (isTaken && mode === 'now') services.mcp.cutWaits(turn.runId);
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
