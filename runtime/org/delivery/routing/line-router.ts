import { isAskBlock } from '../../../../common/blocks/catalog/block-catalog.ts';
import { uiBlocksOf } from '../../../../common/blocks/message/message-blocks.ts';
import { isExternalAgentId, isPersonLike } from '../../../../common/chats/external-ids.ts';
import { isOfTask } from '../../../../common/chats/line-rules.ts';
import { agentIdsOf, hasMember } from '../../../../common/chats/members.ts';
import { replyModeOf } from '../../../../common/chats/reply-modes.ts';
import type { ChatSummary, Member } from '../../../../common/records/conversation.ts';
import { kindOf, type Message } from '../../../../common/records/message.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { belongToTurn, speakersOf } from '../../../turns/input/speakers.ts';
import { colleaguesBehind, isForSame } from '../../../visibility/colleague-turn.ts';
import { unreadTest } from '../../agent-texts/unread.ts';
import { isInLiveCall } from '../../chats/call-running.ts';
import { addressedSeqs } from '../addressed-marks.ts';
import { LoopGuard } from '../brakes/loop-guard.ts';
import { isClosingLine } from '../closing-line.ts';
import { unansweredKey } from '../wake-keys.ts';
import { placeUnaddressed } from './place-unaddressed.ts';
import { RoutedLine } from './routed-line.ts';

/** What comes in after a PC was away is no exchange any more. */
const exchangeMs = 10 * minuteMs;
const runsLookedAt = 20;
const linesLookedAt = 200;

/** Decides which agents a line wakes, and how. The order of the rules is the rule. */
export class LineRouter {
  readonly #guard: LoopGuard;

  constructor(private readonly services: Services) {
    this.#guard = new LoopGuard(services);
  }

  /** Work happened in the chat. */
  progress(chatId: string): void {
    this.#guard.progress(chatId);
  }

  /** Another PC has routed the line. Its answers may be written here, so the brakes count it too. */
  routedElsewhere(line: Message): void {
    const { kind, authorKind, silent, conversationId, createdAt } = line;
    if (kind === 'answer' || isOfTask(line)) this.progress(conversationId);
    const isOver = createdAt < this.services.clock.now() - exchangeMs;
    if (!isOver) this.#guard.notePause(line);
    if (!kindOf(line).wakes || silent) return;
    if (authorKind === 'human') this.#guard.personLine(line);
    if (authorKind !== 'agent') return;
    this.#withdrawNudge(conversationId);
    if (!isOver) this.#guard.noteAgentLine(line);
  }

  route(line: Message, chat: ChatSummary, important: boolean, externalsNamed: readonly string[]): void {
    if (!kindOf(line).wakes) return;
    const routed = new RoutedLine(this.services, line, chat, important);
    if (line.authorKind === 'agent') this.#withdrawNudge(line.conversationId);
    if (routed.agentLike && !this.#passesBrake(routed)) return;
    routed.wakeWaiting();

    if (routed.agentLike) {
      if (wakeForAgent(routed, important)) return;
    } else if (line.authorKind === 'external') {
      if (!this.#guard.contactLine(line)) return;
    } else if (line.authorKind === 'human') this.#guard.personLine(line);

    const namesOthers =
      externalsNamed.length > 0 || line.mentions.some((id) => id !== line.authorId && isPersonLike(id));
    if (routed.mentioned.length === 0 && namesOthers) return;
    this.#offerToRunningTurns(routed);
    if (important) routed.wakeAll(routed.candidates);
    else if (routed.mentioned.length > 0) routed.wakeAll(routed.mentioned);
    else if (expectsAnswer(this.services, routed)) placeUnaddressed(this.services, routed);
  }

  #withdrawNudge(chatId: string): void {
    const { log, chats, wakes } = this.services;
    guarded(log, 'withdrawing the unanswered-line nudge failed', () => {
      for (const agentId of agentIdsOf(chats.members(chatId))) wakes.cancelKey(agentId, unansweredKey(chatId));
    });
  }

  #passesBrake({ line, members, candidates }: RoutedLine): boolean {
    const isOtherOutsider = ({ memberId }: Member) => memberId !== line.authorId && isExternalAgentId(memberId);
    if (candidates.length === 0 && !members.some(isOtherOutsider)) return false;
    return this.#guard.agentLine(line) && candidates.length > 0;
  }

  /** Agents at work overhear what a person says in a group, without being woken for it. */
  #offerToRunningTurns({ line, chat, level, candidates, mentioned }: RoutedLine): void {
    if (line.authorKind !== 'human' || candidates.length < 2) return;
    for (const agentId of candidates) {
      if (!mentioned.includes(agentId) && replyModeOf(chat.settings, agentId) === 'mentions') continue;
      const offer = () => this.services.turns.offer(agentId, chat.id, level, { isOverheard: true });
      void guardedAsync(this.services.log, 'group line not heard', offer, { agentId });
    }
  }
}

/** The rules for the line of an agent or an outside agent; false when none of them settles it. */
function wakeForAgent(routed: RoutedLine, important: boolean): boolean {
  const { line, members, candidates, mentioned } = routed;
  const betweenTwo = members.length === 2 && hasMember(members, line.authorId);
  if (important) routed.wakeAll(candidates);
  else if (betweenTwo && !line.silent) routed.wakeAll(candidates);
  else if (mentioned.length > 0) routed.wakeAll(mentioned, { level: 'normal' });
  else return line.silent;
  return true;
}

function expectsAnswer(services: Services, { line, agentLike, chat, candidates }: RoutedLine): boolean {
  if (line.silent || isExternalAgentId(line.authorId)) return false;
  if (!agentLike) return true;
  if (line.meta.via === 'voice' || isInLiveCall(services, line.authorId, chat.id)) return false;
  // Whoever gave the task is told of the finish itself, and reads these words then, unless that turn has begun.
  const isNewsToCome = () =>
    services.wakes
      .waiting(candidates)
      .some(({ reason, taskId }) => reason === 'child' && [line.taskId, line.conversationId].includes(taskId));
  return !asksPerson(line) && !(isClosingLine(services, line) && isNewsToCome()) && !answersCaller(services, line);
}

/** A person named the agent in a line that it takes up only now, and this is the first it says to them since. */
function answersCaller(services: Services, answer: Message): boolean {
  const { conversationId, authorId, runId = '', seq } = answer;
  const addressed = addressedSeqs(services, authorId, conversationId);
  const people = colleaguesBehind(services, runId);
  const call = services.chats
    .messages(conversationId, { beforeSeq: seq, limit: linesLookedAt })
    .findLast((line) => addressed.has(line.seq) && belongToTurn(services, runId, speakersOf(services, '', [line])));
  if (!call) return false;
  const isUnread = unreadTest(services, authorId, conversationId)(call);
  if (!isUnread && !wasTakenUpBy(services, answer, call, people)) return false;
  const since = services.chats.messages(conversationId, { afterSeq: call.seq });
  const isToThem = (line: Message) => isForSame(colleaguesBehind(services, line.runId ?? ''), people);
  return !since.some((line) => line.authorId === authorId && line.kind === 'text' && line.seq < seq && isToThem(line));
}

/**
 * The closing words of a turn come here when its read marks are set already: it is the first that began here since the call,
 * or was at work then and read it on its way.
 */
function wasTakenUpBy(services: Services, answer: Message, call: Message, people: readonly string[]): boolean {
  const { conversationId, authorId, runId } = answer;
  const begun = services.runs
    .list(authorId, runsLookedAt)
    .filter((run) => run.conversationId === conversationId && (run.startedAt ?? 0) >= call.createdAt)
    .filter((run) => isForSame(colleaguesBehind(services, run.id), people));
  return runId !== undefined && (begun.at(-1)?.id ?? runId) === runId;
}

/** Only people can answer an ask. */
function asksPerson({ body }: Message): boolean {
  return uiBlocksOf(body).some(({ block }) => isAskBlock(block));
}
