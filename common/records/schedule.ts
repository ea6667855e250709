import type { MessagePriority } from '../chats/line-levels.ts';
import { eachField, intToBool, jsonObject, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';
import type { MarkRange } from '../dictation/marks.ts';
import { anchorRepeat, type ScheduleSpec } from '../schedules/schedule-spec.ts';
import { unturned } from '../text/unturned.ts';

/** A reminder is an agent's note to itself that comes back as a wake; a message is posted into a chat. */
type ScheduleKind = 'reminder' | 'message';

/** What the writer of a message chooses beside its text and time. Whoever stores, changes or copies one is asked for each. */
export interface ChosenForMessage {
  /** Whom it names, as it was written. */
  mentions?: string[];
  /** Where a person's message holds what they pasted, which may be somebody else's words. */
  pasted?: MarkRange[];
  priority?: Exclude<MessagePriority, 'normal'>;
  silent?: true;
  ultra?: true;
}

/** What goes out with a message. */
export interface MessagePayload extends ChosenForMessage {
  body?: string;
  /** A script wrote it: the message goes out marked as a script's. */
  byScript?: true;
  /** A partner wrote the message, at this PC of theirs. */
  pc?: string;
  /** The model at home that the person had picked for the words it is from: no other is told of it, or woken by it. */
  toldAtHome?: string;
  /** The colleagues for whom an agent set it. */
  behind?: string[];
  /** The lines of turns for others that the owner had answered then. */
  answers?: string[];
}

export interface SchedulePayload extends MessagePayload {
  /** All that a reminder says. */
  note?: string;
  /** An agent set it in a turn that no person, colleague or customer had a word in. */
  unasked?: true;
  /** A routine that an agent set by itself, in a turn that carried out somebody's order. */
  inherits?: true;
  looks?: Looks;
  /** The archived agents that had it, the last one last. It goes back to whichever is restored. */
  left?: string[];
  /** The name of a reminder's chat, once that was deleted. */
  chatGone?: string;
  /** Somebody has it open to change it, and until then it waits. */
  openUntil?: number;
}

/** Of a note that the agent sets anew each time it comes, to look whether something has happened. */
export interface Looks {
  /** When the first one was set, or the first since something new came of them. */
  since: number;
  /** The time that the agent wished for. The note comes later. */
  wished?: number;
  /** One was wished for more often than about once a day. */
  often?: true;
  /** How many came at their wished times because the agent insisted. */
  insisted?: number;
  /** A person has said that the agent goes on, so often. */
  agreedMs?: number;
}

export interface Schedule {
  id: string;
  /** An agent, or the person. */
  ownerId: string;
  kind: ScheduleKind;
  title: string;
  spec: ScheduleSpec;
  payload: SchedulePayload;
  /** Inactive without `pausedBy` means ended. */
  active: boolean;
  pausedBy?: string;
  conversationId?: string;
  taskId?: string;
  /** The next planned time on this PC; absent when it fires on another. */
  nextAt?: number;
  /** When a planned time last came on this PC, also when nothing was sent or said then. */
  lastAt?: number;
  /** Planned times carried out so far. */
  runs: number;
  createdAt: number;
}

/** What became of one planned time. */
export interface ScheduleRun {
  plannedAt: number;
  handledAt: number;
  status: 'wake-queued' | 'sent' | 'missed' | 'skipped' | 'failed';
  reason?: string;
}

/** A schedule as methods and events give it. */
export interface ShownSchedule extends Schedule {
  /** Those on this PC, the newest first. What another PC has sent, its lines tell alone (`meta.scheduleId`). */
  recentRuns?: ScheduleRun[];
  nextRuns?: number[];
}

/** What it says when it comes. */
export function scheduleText({ kind, payload, title }: Pick<Schedule, 'kind' | 'payload' | 'title'>): string {
  return (kind === 'reminder' ? payload.note : payload.body) || title;
}

export function scheduleFromRow(row: Row): Schedule {
  const { pausedBy, ...payload } = jsonObject<SchedulePayload & { pausedBy?: unknown }>(row.payload) ?? {};
  const createdAt = Number(row.created_at);
  return eachField({
    id: String(row.id),
    ownerId: String(row.owner_id),
    kind: row.kind as ScheduleKind,
    title: unturned(row.title),
    spec: anchorRepeat(jsonObject<ScheduleSpec>(row.spec) ?? {}, createdAt),
    payload,
    active: intToBool(row.active),
    pausedBy: typeof pausedBy === 'string' && pausedBy ? pausedBy : undefined,
    conversationId: textOrUndefined(row.conversation_id),
    taskId: textOrUndefined(row.task_id),
    nextAt: numberOrUndefined(row.next_at),
    lastAt: numberOrUndefined(row.last_at),
    runs: Number(row.runs),
    createdAt,
  });
}
