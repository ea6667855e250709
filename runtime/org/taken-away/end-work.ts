import { systemId } from '../../../common/ids.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Task } from '../../../common/records/task.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { stopTaskTurns } from '../../tasks/work/taken/stop-task-turns.ts';
import { wakeIds } from '../../turns/dispatch/claim-work.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { endBegunWork } from '../../work-stop/end-stopped-work.ts';
import { writeStop } from '../../work-stop/written-stop.ts';
import { detachWakes } from '../chats/stores/chat-dependents.ts';
import { hasReaders, isOnlyFor } from './only-theirs.ts';

/** A chat, an agent, or an agent in a chat. `by`: the agent who does it; its own turn comes to its end by itself. */
interface Place {
  chatId?: string;
  agentId?: string;
  by?: string;
}

/** With the commands that they have left running. Work on a task goes on without the chat. */
export function stopTurns(services: Services, { chatId, agentId, by }: Place): void {
  stopThose(
    services,
    (turn) => isIn(chatId, turn) && turn.agentId === (agentId ?? turn.agentId) && turn.agentId !== by,
    by,
  );
}

/** What nobody else has ordered, in a chat that nobody reads any more. */
export function stopUnreadTurns(services: Services, { chatId, personId }: { chatId: string; personId: string }): void {
  const isTheirs = ({ runId }: LiveActivity) => isOnlyFor(services, personId, colleaguesBehind(services, runId));
  if (!hasReaders(services, chatId)) stopThose(services, (turn) => isIn(chatId, turn) && isTheirs(turn), personId);
}

function isIn(chatId: string | undefined, { conversationId, taskId }: LiveActivity): boolean {
  return !chatId || (conversationId === chatId && !taskId);
}

function stopThose(services: Services, isMeant: (turn: LiveActivity) => boolean, by = systemId): void {
  const { chats, clock, db, log, turns } = services;
  const stop = { by, at: clock.now(), kind: 'turn' } as const;
  const atWork = [...turns.activity(), ...chats.live.background()].filter((turn) => !turn.split && isMeant(turn));
  for (const { runId } of atWork) {
    // Stored with what was taken away: should the app end now, the next start would go on with it.
    writeStop(services, runId, stop);
    const end = () => turns.cancelRun(runId, stop);
    db.afterCommit(() => void guardedAsync(log, 'a turn without its chat or agent was not stopped', end, { runId }));
  }
}

export function endParts(services: Services, { chatId, agentId, by }: Place): void {
  // An agent that leaves a chat by itself goes on with its turn, and with what that has split.
  if (chatId && agentId && agentId === by) return;
  const name = agentId && services.agents.get(agentId)?.name;
  const gone = name ? (chatId ? `${name} was taken out of the chat` : `${name} was archived`) : splitThere;
  services.splits.end({ conversationId: chatId, agentId }, `Stopped: ${gone}.`);
}

const splitThere = 'the chat it was split in was deleted';

/** Unlike that of an agent that is gone, it takes in what they have brought back once it works again. */
export function pauseParts({ splits, agents }: Services, { agentId }: { agentId: string }): void {
  splits.pause(agentId, `Stopped: ${agents.require(agentId).name} was paused.`);
}

/** What agents had begun in a chat and would go on with, and what they wanted to look at there. */
export function endWakes(services: Services, { chatId, agentId }: Place & { chatId: string }): void {
  const { agents, wakes } = services;
  endBegunWork(services, { chatId, agentId, sparesTasks: true });
  const agentIds = agentId ? [agentId] : agents.list({ includeArchived: true }).map(({ id }) => id);
  const isLook = ({ conversationId, taskId, reason }: Wake) =>
    conversationId === chatId && !taskId && reason === 'review';
  wakes.done(wakeIds(wakes.waiting(agentIds).filter(isLook)));
}

export function endRings({ db, calls }: Services, { chatId, agentId }: Place): void {
  db.afterCommit(() => calls.rings.endOwn({ chatId, agentId }));
}

/** Those for its tasks stay. */
export function endWakesOfChat(services: Services, { chatId }: { chatId: string }): void {
  endWakes(services, { chatId });
  detachWakes(services.db, chatId);
}

export function stopTurnsOfTask(services: Services, { task, by }: { task: Task; by: string }): void {
  stopTaskTurns(services, task, by);
}

export function endWakesOfTask({ wakes }: Services, { task }: { task: Task }): void {
  wakes.cancelTask(task.id);
}
