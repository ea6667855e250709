import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import { isExternalAgentId } from '../../../../common/chats/external-ids.ts';
import { interrupts, type MessageLevel, messageLevel } from '../../../../common/chats/line-levels.ts';
import { agentIdsOf } from '../../../../common/chats/members.ts';
import type { ChatSummary, Member } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { TaskView } from '../../../../common/records/task.ts';
import { guarded, guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { waitingTaskFor } from '../../../tasks/work/waiting-task.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { agentsClosedTo } from '../../../visibility/works-with-agent.ts';
import { workItemFor } from '../../task-rooms/work-item.ts';
import { markAddressed } from '../addressed-marks.ts';
import { chatCoalesceKey } from '../wake-keys.ts';

interface Waking {
  /** As loud as it counts for them, whatever it is for people. */
  level?: MessageLevel;
  note?: string;
  /** False when the line may as well be somebody else's: it is not marked as addressed. */
  own?: boolean;
}

/** One line on its way to the agents of its chat: what is known about it, read once, and the waking itself. */
export class RoutedLine {
  readonly members: Member[];
  /** The chat's agents that may answer the author. */
  readonly candidates: string[];
  /** Without those who are archived: a line for them alone is for whoever has the matter now. */
  readonly mentioned: string[];
  /** Written by an agent or an outside agent. */
  readonly agentLike: boolean;
  readonly roomTask: TaskView | undefined;
  /** A brake may have made an important line a normal one. */
  readonly level: MessageLevel;
  /** By agent: the task in which it waits on the author. */
  readonly #waiting = new Map<string, string>();

  constructor(
    private readonly services: Services,
    readonly line: Message,
    readonly chat: ChatSummary,
    important: boolean,
  ) {
    this.level = interrupts(line) && !important ? 'normal' : messageLevel(line);
    this.members = chat.members;
    const silent = [line.authorId, ...agentsClosedTo(services, line.authorId, chat.id, chat.members)];
    this.candidates = agentIdsOf(chat.members).filter((id) => !silent.includes(id));
    const isArchived = (id: string) => services.agents.get(id)?.archivedAt !== undefined;
    this.mentioned = line.mentions.filter((id) => this.candidates.includes(id) && !isArchived(id));
    this.agentLike = line.authorKind === 'agent' || isExternalAgentId(line.authorId);
    const readTask = () => services.tasks.get(chat.id);
    this.roomTask = chat.task ? guarded(services.log, 'the task of a room line is unknown', readTask) : undefined;
  }

  /** Whoever waits on the author here takes the line as the answer, whomever it names. */
  wakeWaiting(): void {
    const { tasks } = this.services;
    const direct = isDirectChat(this.chat);
    if (!direct && !this.roomTask) return;
    for (const agentId of this.candidates) {
      const task = waitingTaskFor(tasks, this.chat.id, agentId, this.line.authorId, direct);
      if (task) this.#waiting.set(agentId, task.id);
    }
    this.wakeAll([...this.#waiting.keys()], { level: 'normal' });
  }

  wakeAll(agentIds: readonly string[], { level = this.level, note, own = true }: Waking = {}): void {
    if (agentIds.length === 0) return;
    const { services, line } = this;
    const { conversationId } = line;
    const wokenBy = wordsOfLine(services, line);
    services.db.tx(() => {
      for (const agentId of agentIds) {
        const waiting = this.#waiting.get(agentId);
        services.wakes.wake({
          agentId,
          reason: 'message',
          conversationId,
          coalesceKey: chatCoalesceKey(conversationId),
          taskId: waiting ?? this.#workItemOf(agentId),
          wokenBy,
          note: waiting ? undefined : note,
        });
      }
      if (own) markAddressed(services, line, agentIds);
    });

    for (const agentId of agentIds) {
      const offer = () => services.turns.offer(agentId, conversationId, level);
      void guardedAsync(services.log, 'line not offered to the running turn', offer, { agentId });
    }
  }

  /** The chat's lead when it is among them, else the first. An archived agent stays a member, but will not answer. */
  fallbackAmong(agentIds: readonly string[]): string[] {
    const lead = this.services.chats.lead(this.chat.id, this.members);
    const leadFirst = [...agentIds.filter((id) => id === lead), ...agentIds];
    const first = leadFirst.find((id) => isLiveAgentId(this.services, id));
    return first ? [first] : [];
  }

  #workItemOf(agentId: string): string | undefined {
    if (this.roomTask) return workItemFor(this.roomTask, agentId, this.line.taskId).id;
    return this.chat.task ? this.chat.id : undefined;
  }
}
