// What an agent says in a <chat> block goes where the block says. All its other words go where this file says, and where
// "I choose where my words go" in resources/prompts/standard.md tells it: change both.

import { agentIdsOf } from '../../../common/chats/members.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import { originChatId, originScheduleId } from '../../../common/origin.ts';
import type { Task } from '../../../common/records/task.ts';
import { assignerOf } from '../../../common/tasks/task-state.ts';
import { chatLabel } from '../../org/agent-texts/sections/chat-label.ts';
import { chatBlockTarget } from '../../org/chat-blocks/chat-block-target.ts';
import type { ChatBlock } from '../../org/chat-blocks/parse-chat-blocks.ts';
import { directChatIdOf } from '../../org/chats/direct/open-direct-chat.ts';
import { mailboxChatOf } from '../../org/chats/open-mailbox-chat.ts';
import { longTextChars } from '../../org/delivery/brakes/what-is-new.ts';
import { isQuietLook } from '../../org/delivery/quiet/quiet-lines.ts';
import { isForWhoeverMinds } from '../../org/delivery/routing/place-unaddressed.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { type ColleagueView, colleagueView } from '../../visibility/colleague-turn.ts';
import { personName } from '../../visibility/member-names.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import type { Turn } from '../run/turn.ts';
import { awaitingChat, hasColleagues, leftUnanswered } from './answer-rule.ts';

export interface WordsPlace {
  /** A chat, or the task in whose room the words stand. Without it nobody hears them. */
  to?: string;
  /** Whom they are for. Other agents in the chat sleep on. */
  mentions?: string[];
  silent?: boolean;
}

const organisingCall = /^(?:(?:tasks|agents|chat|people|plan|tools|knowledge|memory)\..+|exec|wait)$/;

const nowhere: WordsPlace = {};

/**
 * The chat that the turn is about hears them. A turn about a task speaks where a person asked for the task, or else in
 * the task's room. Who only overhears a chat, still waits for other parts of split work, or works on no chat and no
 * task, speaks to nobody.
 */
export function placeOfWords(services: Services, turn: Turn): WordsPlace {
  const { conversationId, taskId, split, wakes } = turn.work;
  if (split) return nowhere;
  const awaited = awaitingChat(services, turn);
  if (awaited) return { to: awaited };
  // After a restart, the turn that was cut off comes back with a wake of its own.
  const isForParts = wakes.every(({ reason }) => reason === 'child' || reason === 'retry');
  if (turn.splitResults?.isPartial && isForParts && wakes.some(({ reason }) => reason === 'child')) return nowhere;

  // An agent that only looks in on its own work rings for nobody.
  const hasWorked = () => wakes.some(isCheckIn) && workedInTurn(services.db, turn.runId);
  const isQuiet = wakes.length > 0 && wakes.every((wake) => isCheckIn(wake) || isQuietLook(wake)) && !hasWorked();
  const say = (to: string, mentions: string[]) => (isQuiet ? { to, silent: true } : { to, mentions });
  const isGroup = (chatId: string) => agentIdsOf(services.chats.members(chatId)).length > 1;
  if (conversationId) {
    if (!isGroup(conversationId)) return say(conversationId, []);
    const callers = callersOf(services, turn, conversationId);
    const overhears = wakes.every((wake) => isForWhoeverMinds(wake.note) || isQuietLook(wake));
    if (overhears && callers.length === 0) return nowhere;
    return say(conversationId, callers.length > 0 ? callers : peopleIn(services, conversationId));
  }

  const task = taskId ? services.tasks.repo.get(taskId) : undefined;
  if (!task) return nowhere;
  const asked = chatBehind(services, turn, task);
  if (asked) return say(asked, isGroup(asked) ? peopleIn(services, asked) : []);
  const giver = assignerOf(task);
  return isHumanId(giver) ? say(task.id, [giver]) : { to: task.id, silent: true };
}

/** Whether the turn did anything besides talking and handing out work: to look something up counts, and so does a long text. */
function workedInTurn(db: Database, runId: string): boolean {
  const longLine = `SELECT 1 FROM (SELECT run_id, body FROM messages ORDER BY rowid DESC LIMIT 2000)
    WHERE run_id = ? AND length(body) >= ${longTextChars}`;
  if (db.get(longLine, [runId])) return true;
  // "tools.call" is journalled only for a call in another company.
  const calls = db.all<{ name: string | null; isLong: number }>(
    `SELECT DISTINCT CASE name WHEN 'tools.call' THEN data ->> '$.args.name' ELSE name END AS name,
       name <> 'exec' AND length(data) >= ${longTextChars} AS isLong
     FROM run_items WHERE run_id = ? AND kind = 'tool_call' AND data ->> '$.subconscious' IS NULL`,
    [runId],
  );
  return calls.some(({ name, isLong }) => isLong || !organisingCall.test(name ?? ''));
}

/** The agents whose lines named this one. An answer to such a line names nobody by itself, or two would never end. */
function callersOf({ chats }: Services, { work: { agent }, steering }: Turn, chatId: string): string[] {
  const afterSeq = steering.reading?.fromSeq;
  if (afterSeq === undefined) return [];
  const lines = chats.messages(chatId, { afterSeq }).filter(({ seq }) => seq <= steering.readThrough(chatId));
  const names = lines
    .filter(({ authorKind, authorId }) => authorKind === 'agent' && authorId !== agent.id)
    .filter(({ authorId, body }) => chats.mentionsOf(chatId, authorId, body).includes(agent.id));
  return [...new Set(names.map(({ authorId }) => authorId))];
}

function peopleIn({ chats }: Services, chatId: string): string[] {
  return chats.members(chatId).flatMap(({ kind, memberId }) => (kind === 'human' ? memberId : []));
}

/** Where the notes were set that woke the agent, or where a person asked for the task. */
function chatBehind(services: Services, { work: { agent, wakes } }: Turn, { origin }: Task): string | undefined {
  const noteChat = (wake: Wake) => services.scheduler.get(originScheduleId(wake.origin) ?? '')?.conversationId;
  const [chatId, ...others] = new Set(wakes.map((wake) => noteChat(wake) ?? originChatId(origin)));
  const isOpen = chatId !== undefined && others.length === 0 && services.chats.isMember(chatId, agent.id);
  return isOpen && peopleIn(services, chatId).length > 0 ? chatId : undefined;
}

/**
 * Words around blocks are the agent's own thinking, unless a person still waits in the turn's chat for an answer that none of
 * the blocks gives. Where others than the owner read, they stay thoughts: the agent learns that nobody heard them.
 */
export function isHeardBeside(services: Services, turn: Turn, blocks: readonly ChatBlock[]): boolean {
  const { runId, work } = turn;
  const chatId = blocks.length > 0 ? awaitingChat(services, turn) : undefined;
  if (!chatId || hasColleagues(services, chatId) || !leftUnanswered(services, turn)) return blocks.length === 0;
  const isThere = (to: string) => {
    const target = chatBlockTarget(services, { agentId: work.agent.id, runId }, to);
    return 'chatId' in target && target.chatId === chatId;
  };
  return !blocks.some(({ to }) => to.some(isThere));
}

/** The same, told to the agent before it speaks. */
export function hearersText(services: Services, turn: Turn): string {
  return [closingText(services, turn), ownerText(services, turn)].filter(Boolean).join('\n');
}

function closingText(services: Services, turn: Turn): string {
  const { to } = placeOfWords(services, turn);
  if (!to) return 'Nobody hears my closing text in this turn: what somebody should know goes into a <chat> block.';
  // Whoever asked to be reminded may be looking elsewhere by now, and a plain line waits until they come back.
  const isDue = turn.work.wakes.some(({ origin }) => originScheduleId(origin));
  const ring = isDue ? ' It rings nobody: what they must notice now goes out in a <chat> block with `push`.' : '';
  if (to === turn.work.conversationId) return `My closing text goes there.${ring}`;
  const chat = to === turn.work.taskId ? undefined : services.chats.summaryIfAny(to);
  if (!chat) return `My closing text goes to the thread of task ${to}.${ring}`;
  return `My closing text goes to ${to} · ${chatLabel(services, chat, turn.work.agent.id)}, where it was asked for.${ring}`;
}

/** A turn for others than the owner is not shown the agent's chats, and may not write into all of them. */
function ownerText(services: Services, { runId }: Turn): string {
  const view = colleagueView(services, runId);
  if (!view) return '';
  return view.isMail ? mailText(services, view) : `${view.why}. A to-do reaches everybody else.`;
}

/** Until the chat is needed, the agent names its 1:1, which leads there. */
function mailText(services: Services, { run, crowd }: ColleagueView): string {
  const person = personName(services);
  const chatId = mailboxChatOf(services, run.agentId, crowd)?.id ?? directChatIdOf(services, run.agentId, humanId);
  if (!chatId) return `A to-do reaches ${person}.`;
  return `What I tell or ask ${person} in this turn goes to ${chatId} and stands in our chat about this mailbox. Of a question there, at most 300 characters long, their plain yes also allows what it names whole: a file by its path, an address, or a reply with whom it reaches and every word of it. An answer to the letter that they dictate, in quotes or behind a colon, needs no question when I send just these words.`;
}

/**
 * A line of another chat that came in meanwhile and got no block there may be what the words answer. Gives that chat
 * when somebody would hear them here who does not read there.
 */
export function mayBelongTo({ chats }: Services, { work: { agent }, steering, blocks }: Turn, chatId: string) {
  const readers = (id: string) => chats.members(id).map(({ memberId }) => memberId);
  const hearers = readers(chatId).filter((id) => id !== agent.id && id !== humanId);
  const others = [...(steering.reading?.others.keys() ?? [])].filter((id) => id !== chatId && !blocks.posted.has(id));
  return others.find((id) => !hearers.every((hearer) => readers(id).includes(hearer)));
}
