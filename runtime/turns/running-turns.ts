import { lineLevels, type MessageLevel } from '../../common/chats/line-levels.ts';
import { systemId } from '../../common/ids.ts';
import type { LiveActivity } from '../../common/records/activity.ts';
import type { Message } from '../../common/records/message.ts';
import { secondMs } from '../../common/time/durations.ts';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { setNextRoute } from '../models/next-model.ts';
import type { ReadSoFar } from '../org/delivery/read-through.ts';
import { chatCoalesceKey } from '../org/delivery/wake-keys.ts';
import type { Services } from '../services.ts';
import type { CallState } from '../tools/tool-registry.ts';
import { writeStop } from '../work-stop/written-stop.ts';
import { agentActivityOf } from './agent-activity.ts';
import { noteReply } from './answer/answer-rule.ts';
import { dueWakes, type NextChat } from './dispatch/claim-work.ts';
import { isOvertaken, isReminder } from './dispatch/reminders-first.ts';
import { TurnRunner } from './dispatch/turn-runner.ts';
import { holdsUpOwner } from './input/speakers.ts';
import { wordsOfChat } from './input/words-of.ts';
import type { Cut, Stop } from './journal/why-ended.ts';
import { LeftCommands } from './left-commands.ts';
import type { TurnRoute } from './route/turn-route.ts';
import type { ExecutorOptions } from './run/execute-turn.ts';
import { switchInTurn } from './run/switch-model-in-turn.ts';
import type { Turn } from './run/turn.ts';

const stopWaitMs = 5 * secondMs;
/** A call that waits for the very move it asked for would never end. */
const leaveWaitMs = 30 * secondMs;
const maxContinues = 5;

/** The turns that run now, and everybody's way to them. The dispatcher starts them. */
export class RunningTurns {
  readonly runner: TurnRunner;
  readonly left: LeftCommands;
  /** By agent: the chat that its next turn is for. */
  readonly nextChat = new Map<string, NextChat>();
  /** By agent: how many turns in a row it has ended to go on in a new one. */
  readonly #continues = new Map<string, number>();

  constructor(
    private readonly services: Services,
    options: Pick<ExecutorOptions, 'ramGate'>,
  ) {
    this.runner = new TurnRunner(services, options);
    this.left = new LeftCommands(services);
    this.runner.onEnd(({ work: { agent, split }, cut }) => {
      if (cut === 'continue') this.#continues.set(agent.id, (this.#continues.get(agent.id) ?? 0) + 1);
      else if (!split) this.#continues.delete(agent.id);
    });
  }

  /** The agent's own turn, beside which its parts run. */
  mainTurn(agentId: string): Turn | undefined {
    return this.runner.find(({ work }) => work.agent.id === agentId && !work.split);
  }

  /**
   * While this PC slept, another one may have taken the agent over, and have said what a turn here is about to say. Waits
   * until the others could tell, and then says whether the agent is still here.
   */
  async goesOnHere(runId: string): Promise<boolean> {
    const turn = this.runner.find((running) => running.runId === runId);
    if (!turn) return true;
    this.runner.sleep.look();
    const { moves } = this.services.sync;
    if (await moves.wasTakenOver(turn.work.agent.id, turn.signal)) return false;
    return !this.#awaitsPc(turn);
  }

  /**
   * Asked right before each step of a turn, whoever has allowed it: another PC may have the agent by now, or have taken that
   * step while the two could not see each other. Waits until it could say so.
   */
  async mayStep(runId: string): Promise<boolean> {
    const turn = this.runner.find((running) => running.runId === runId);
    if (!turn) return true;
    const { sync, pcs } = this.services;
    const agentId = turn.work.agent.id;
    this.runner.sleep.look();
    await sync.moves.heardOut(agentId, turn.signal);
    return !turn.isTaken && pcs.agentElsewhere(agentId) === undefined && !this.#awaitsPc(turn);
  }

  /** Its work may have been done elsewhere while this PC slept, and nobody can say yet: it ends, and waits for that. */
  #awaitsPc(turn: Turn): boolean {
    if (!this.services.sync.moves.awaits(turn.runId)) return false;
    if (!turn.isTaken) void this.takeWork(turn, 'sleep');
    return true;
  }

  /** Its work goes on elsewhere, or anew. The step that is under way is its last, and what it has asked goes with it. */
  takeWork(turn: Turn, cut: Extract<Cut, 'move' | 'joined' | 'sleep'>): Promise<void> {
    turn.isTaken = true;
    this.services.security.endWaits(turn.runId, 'taken');
    return turn.cutAtNextStep(cut);
  }

  /** Another PC has done work for the agent that its parts know nothing of: what they are about to do may be done. */
  partsHeard(agentId: string): void {
    for (const { work, steering } of this.runner.live.keys())
      if (work.split && work.agent.id === agentId) steering.changesHeard++;
  }

  /** How often what the turn works on has changed since it read of it. */
  changesHeard(runId: string): number {
    return this.runner.find((running) => running.runId === runId)?.steering.changesHeard ?? 0;
  }

  /** What the agent's turns run on, those of its parts too. */
  routesOf(agentId: string): TurnRoute[] {
    return [...this.runner.live.keys()].filter(({ work }) => work.agent.id === agentId).map(({ route }) => route);
  }

  activity(): LiveActivity[] {
    return [...this.runner.live.keys()].map((turn) => turn.activity);
  }

  capacity(): number {
    return this.runner.capacity;
  }

  /** By account: how many turns run on it. */
  accountsInUse(): Map<string, number> {
    const counts = new Map<string, number>();
    for (const { route } of this.runner.live.keys())
      counts.set(route.accountId, (counts.get(route.accountId) ?? 0) + 1);
    return counts;
  }

  /** Ends what runs on an account that this PC may not use any longer. */
  async endOnAccount(accountId: string): Promise<void> {
    const turns = [...this.runner.live.keys()].filter(({ route }) => route.accountId === accountId);
    const stop = { by: systemId, at: this.services.clock.now(), kind: 'accountGone' } as const;
    await Promise.all(turns.map(({ runId }) => this.cancelRun(runId, stop)));
  }

  /**
   * Lines have come into a chat, and whoever brings an agent any says so here, by how loud they are. `lineLevels` has it whether
   * a turn that runs reads them, is cut off for them, or goes on without. `isOverheard`: they don't make the chat the next one.
   */
  async offer(agentId: string, chatId: string, level: MessageLevel, { isOverheard = false } = {}): Promise<void> {
    const { reaches } = lineLevels[level];
    if (reaches === 'idle') return;
    const turn = this.mainTurn(agentId);
    if (isOverheard) {
      await turn?.steering.takeLines(chatId);
      return;
    }
    if (reaches === 'at once') {
      this.#pickNext(agentId, chatId);
      if (turn) this.#endSplitWait(turn);
      const wasCut = await turn?.takeUrgently(chatId);
      if (wasCut && turn?.work.wakes.some(isReminder)) this.nextChat.set(agentId, { chatId, beforeReminders: true });
      return;
    }
    if (!turn) return;
    if (turn.work.conversationId !== chatId && !this.nextChat.has(agentId)) this.nextChat.set(agentId, { chatId });
    const taken = await turn.steering.takeLines(chatId);
    if (!taken && holdsUpOwner(this.services, turn, chatId)) turn.makeWay();
  }

  /** A line was edited or deleted: the turns that know it hear of that, and the others read it as it is now. */
  lineChanged(line: Message, by: string): void {
    const { conversationId } = line;
    for (const { work, steering } of this.runner.live.keys()) {
      steering.quoteAnew(conversationId);
      if (work.split || work.agent.id === by) continue;
      const hear = () => steering.hearChange(line);
      void guardedAsync(this.services.log, 'changed line not heard', hear, { messageId: line.id });
    }
  }

  chatRemoved(chatId: string): void {
    for (const { steering } of this.runner.live.keys()) {
      steering.quoteAnew(chatId);
      steering.takeBack(chatId);
    }
  }

  /** For a due reminder: the turn that runs goes on after it. Only a command or step that is under way is waited for. */
  makeWay(agentId: string): void {
    const turn = this.mainTurn(agentId);
    if (!turn || !isOvertaken(turn.work, dueWakes(this.services, agentId))) return;
    this.#endSplitWait(turn);
    this.services.security.endWaits(turn.runId);
    turn.makeWay();
  }

  /**
   * Words of a live call, into the running turn; false when none takes them. `byPerson`: a person's are among them.
   * `retry` is called at the turn's end when they were taken and then never arrived.
   */
  async relay(
    agentId: string,
    chatId: string,
    text: string,
    mode: 'next' | 'now',
    { pick = true, byPerson = true, retry }: { pick?: boolean; byPerson?: boolean; retry?: () => void } = {},
  ): Promise<boolean> {
    const turn = this.mainTurn(agentId);
    if (turn && mode === 'now') this.#endSplitWait(turn);
    const haste = mode === 'next' && !pick ? 'any' : mode;
    const taken = (await turn?.steering.tell(text, retry, haste)) === true;
    if (turn && taken) turn.steering.personSpoke ||= byPerson;
    if (taken && pick && turn?.work.conversationId !== chatId) this.#pickNext(agentId, chatId);
    return taken;
  }

  /** Shows that a step of the turn waits for the person's answer to this to-do, or no longer does. */
  showWait(runId: string, waitsOn: string | undefined): void {
    this.runner.find((live) => live.runId === runId)?.show({ waitsOn });
  }

  /** The line up to which a running turn has seen a chat; 0 for none. */
  seenSeq(agentId: string, runId: string, chatId: string): number {
    return this.#turnOf(agentId, runId)?.steering.readThrough(chatId) ?? 0;
  }

  /** The turn, or the one that split it off, has the line before it or in what it remembers. */
  hasLine(runId: string, line: Message): boolean {
    const turn = this.runner.find((live) => live.runId === runId);
    const origin = turn?.work.split?.parentRunId;
    return turn?.steering.hasLine(line) === true || (origin !== undefined && this.hasLine(origin, line));
  }

  /** A running turn has said this line, which answers what it had `read` there. */
  noteReply({ runId, conversationId }: Message, read?: ReadSoFar): void {
    const turn = runId && this.runner.find((live) => live.runId === runId);
    if (turn) noteReply(this.services, turn, conversationId, read);
  }

  /** Whatever began the turn, a person has talked to it since. */
  personSpoke(agentId: string, runId: string): boolean {
    return this.#turnOf(agentId, runId)?.steering.personSpoke === true;
  }

  /** Settles when a person has said something that the turn reads after its step. */
  nextWords(agentId: string, runId: string): Promise<void> {
    return this.#turnOf(agentId, runId)?.steering.nextWords() ?? new Promise(() => {});
  }

  /** The turn has read its own chat up to this line by a tool. */
  noteReadProgress(agentId: string, runId: string, seq: number): void {
    this.#turnOf(agentId, runId)?.steering.noteRead(seq);
  }

  /** A note for the turn's next step. `retry` is called at the turn's end when it was taken and then never arrived. */
  async tell(agentId: string, runId: string, text: string, retry?: () => void): Promise<'taken' | 'held'> {
    return text.trim() && (await this.#turnOf(agentId, runId)?.steering.tell(text, retry)) ? 'taken' : 'held';
  }

  /**
   * For a turn that works by something that has changed or was taken back: it reads this before its next step, and a step that
   * waits for somebody's answer is not taken. `retry` is called at its end when it never came to that.
   */
  tellFirst(runId: string, text: string, retry: () => void): void {
    const { log, security } = this.services;
    const tell = () => this.runner.find((live) => live.runId === runId)?.steering.tellFirst(text, retry);
    void guardedAsync(log, 'a change was not told to the turn', async () => tell(), { runId });
    security.endWaits(runId, 'changed');
  }

  /** What the turn has to read in place of the step that it asks for now; empty when it knows all. */
  takeFirst(runId: string): string {
    return this.runner.find((live) => live.runId === runId)?.steering.takeFirst() ?? '';
  }

  /**
   * Ends the turn at its next step and starts a new one with the note. A split part has only its one turn, and switches
   * inside it. False when that will not happen.
   */
  continueNow(agentId: string, runId: string, note: string, route?: { modelId?: string; effort?: string }): boolean {
    const { kv, clock } = this.services;
    const turn = this.#turnOf(agentId, runId);
    if (!turn || turn.signal.aborted) return false;
    if (turn.work.split) return !!route && switchInTurn(this.services, turn, route);
    if ((this.#continues.get(agentId) ?? 0) >= maxContinues) return false;
    if (route) setNextRoute(kv, agentId, { ...route, now: true, at: clock.now() });
    if (turn.work.conversationId) this.nextChat.set(agentId, { chatId: turn.work.conversationId });
    turn.handOver = note;
    void turn.cutAtNextStep('continue');
    return true;
  }

  /** For a move to another PC: ends the agent's turns, and queues their work with the note. False when none ran. */
  async leave(agentId: string, note: string, askingRunId?: string): Promise<boolean> {
    const { log, splits } = this.services;
    guarded(log, 'stopping the splits of a moving agent failed', () => splits.stop({ agentId }, agentId), { agentId });
    const live = [...this.runner.live].filter(([{ work }]) => work.agent.id === agentId);
    const endings = live.map(async ([turn, ended]) => {
      if (!turn.work.split) turn.handOver = note;
      const atRest = this.takeWork(turn, 'move');
      if (turn.runId === askingRunId) await waitAtMost(leaveWaitMs, atRest);
      turn.cutOff('move');
      await ended;
    });
    await Promise.all(endings);
    return live.length > 0;
  }

  /** Stops an agent's turn, if it works in that chat; false when no such turn runs. Without a chat, all of its work. */
  async interrupt(agentId: string, stop: Stop, chatId?: string): Promise<boolean> {
    if (!chatId) void this.left.stopOf(agentId);
    const turn = this.mainTurn(agentId);
    if (!turn) return false;
    const inChat = !chatId || agentActivityOf(this.services.bus).withChats(turn.activity).chats?.includes(chatId);
    return inChat ? this.cancelRun(turn.runId, stop) : false;
  }

  async cancelRun(runId: string, stop: Stop): Promise<boolean> {
    const turn = this.runner.find((live) => live.runId === runId);
    if (!turn) return this.left.stop(runId);
    const stopSplits = () => turn.work.split || this.services.splits.afterParentTurn(runId, 'stopped');
    turn.stopForGood(writeStop(this.services, runId, stop, stopSplits));
    await waitAtMost(stopWaitMs, Promise.resolve(this.runner.live.get(turn)));
    return true;
  }

  /** A call of the runtime's tools keeps its turn from counting as quiet, whether or not the engine reports it. */
  setCall({ agentId, runId, callId }: { agentId: string; runId: string; callId: string }, state: CallState): void {
    this.#turnOf(agentId, runId)?.calls[state === 'ended' ? 'close' : 'open'](`tool:${callId}`);
  }

  splitLanes(agentId?: string): { agentId: string; splitId: string; runId: string }[] {
    return this.activity().flatMap(({ agentId: id, split, runId }) =>
      split && id === (agentId ?? id) ? { agentId: id, splitId: split.id, runId } : [],
    );
  }

  stopSplit(splitId: string, by: string): void {
    const turn = this.runner.find(({ work }) => work.split?.splitId === splitId);
    const stop = { by, at: this.services.clock.now(), kind: 'part' } as const;
    turn?.stopForGood(writeStop(this.services, turn.runId, stop));
  }

  #turnOf(agentId: string, runId: string): Turn | undefined {
    return this.runner.find((live) => live.runId === runId && live.work.agent.id === agentId);
  }

  /** Where the running turn answers the chat's lines, this wake is spent and starts nothing. */
  #pickNext(agentId: string, conversationId: string): void {
    this.nextChat.set(agentId, { chatId: conversationId });
    const coalesceKey = chatCoalesceKey(conversationId);
    const wokenBy = wordsOfChat(this.services, agentId, conversationId);
    this.services.wakes.wake({ agentId, reason: 'message', conversationId, coalesceKey, wokenBy });
  }

  #endSplitWait({ runId }: Turn): void {
    const { log, splits } = this.services;
    guarded(log, 'the waiting split call did not end; it ends at its bound', () => splits.endWait(runId));
  }
}
