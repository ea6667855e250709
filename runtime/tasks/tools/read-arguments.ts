import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOpenTask, teamWord } from '../../../common/tasks/task-state.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { joined, quoted } from '../../../common/text/wording.ts';
import { localDate } from '../../../common/time/local-time.ts';
import { nextMorning } from '../../../common/time/next-morning.ts';
import { readTimes } from '../../../common/time/phrases/read-times.ts';
import { personZone } from '../../storage/person-zone.ts';
import { isPersonWord, requireMemberIds, resolveMemberIds } from '../../tools/resolve-members.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { todoTime } from '../schedules/timer-todos.ts';
import type { NewWait } from '../work/changes/create-task.ts';
import { timeDescription } from './task-arguments.ts';

const taskIds = /\btask_[a-z0-9]{8,40}\b|\b\d+\.\d+\.\d+\b/g;

interface ReadWait {
  waitingOn: NewWait;
  /** Tells the agent of a follow-up time that it did not choose, or that the awaited person knows of nothing yet. */
  followUp?: string;
}

/** `task` is the one that will wait, when it exists already. */
export function readWait(context: ToolContext, text: string, untilText: string | undefined, task?: Task): ReadWait {
  const why = text.trim() || throwBadRequest('A wait names what it waits on, in one line.');
  const wait = waitOf(context, why, task?.id);
  const earlier = task?.waitingOn?.on === wait.on && task.waitingOn.why === why ? task.waitingOn : undefined;
  const time = readTime(context, 'until', untilText);
  const unheard = earlier ? '' : unheardBy(context, wait);
  const { services } = context;
  const [now, zone] = [services.clock.now(), personZone(services)];
  // Nobody follows up at midnight, nor on a day that may still bring it.
  const isToday = time?.dayOnly && localDate(time.at, zone) === localDate(now, zone);
  const morning = time?.dayOnly ? nextMorning(isToday ? now : time.at - 1, zone) : undefined;
  const until = time === undefined ? earlier?.until : (morning ?? time?.at);
  if (until !== undefined) {
    const followedUp = (until === earlier?.until && earlier.followedUp) || undefined;
    const when = morning !== undefined && `Follow-up: ${isToday ? 'tomorrow' : 'that day'} at 09:00 local.`;
    return {
      waitingOn: dropUndefined({ ...wait, until, followedUp }),
      followUp: joined(' ', [unheard, when]) || undefined,
    };
  }
  if (wait.on !== 'outside') return { waitingOn: wait, followUp: unheard || undefined };
  return {
    waitingOn: { ...wait, until: nextMorning(now, zone) },
    followUp: 'Default follow-up: tomorrow at 09:00 local.',
  };
}

/** An agent is woken when somebody waits on it; a person reads what the agent asks in its own words. */
function unheardBy({ services }: ToolContext, { who }: NewWait): string {
  if (!who || !isHumanId(who)) return '';
  return `${capitalized(memberDisplayName(services, who))} hears nothing of the wait itself: unless I have asked already, I ask now, in a line to them or a to-do for them.`;
}

function waitOf(context: ToolContext, why: string, ownId: string | undefined): NewWait {
  const name = /^([^:–\r\n]{1,60})(?:[:–]|$)/.exec(why)?.[1];
  const named = name ? resolveMemberIds(context, [name]) : [];
  // Without an answer it would wait for somebody outside, and not hear when they are done.
  if ('isSeveral' in named) throwBadRequest(named.refused);
  const who = name && attempt(() => readOwner(context, name));
  if (who && who !== context.agent.id && who !== teamWord) return { on: 'who', who, why };
  const ids = [...new Set(why.match(taskIds))].filter((id) => {
    const named = context.services.tasks.repo.get(id);
    return named && id !== ownId && isOpenTask(named);
  });
  return ids.length > 0 ? { on: 'task', ids, why } : { on: 'outside', why };
}

interface TaskTime {
  at: number;
  /** It names a day and no clock time. */
  dayOnly: boolean;
}

/** Null clears the time. */
export function readTime({ services }: ToolContext, field: string, given?: string): TaskTime | null | undefined {
  if (given === undefined) return undefined;
  const text = given.trim();
  if (!text) return null;
  const [now, zone] = [services.clock.now(), personZone(services)];
  const at =
    todoTime(text, now, zone) ?? throwBadRequest(`I cannot read ${field} ${quoted(text, 80)}: ${timeDescription}`);
  const { sure } = readTimes(text, now, zone, true);
  return { at, dayOnly: sure?.allDay === true && sure.at === at };
}

export function refuseQuestTime(): never {
  throwBadRequest('A quest is a goal and holds no time; I put the time on the to-do it belongs to.');
}

export function refuseDayLength(): never {
  throwBadRequest('A day without a clock has no length; I give a length with a clock time.');
}

/** Whoever names nobody means themselves, too. */
export function isMe(given = ''): boolean {
  return ['', 'me', 'self', 'myself'].includes(given.trim().toLowerCase());
}

/** A member's id, or "team". */
export function readOwner(context: ToolContext, given = ''): string {
  const word = given.trim().toLowerCase();
  if (isMe(given)) {
    if (context.fromPc === undefined) return context.agent.id;
    throwBadRequest('I am a guest here and hold no work: for names who does it – "person", a colleague or "team".');
  }
  if (word === teamWord) return teamWord;
  if (isPersonWord(word) || word === humanId) return humanId;
  return requireMemberIds(context, [given])[0] ?? humanId;
}

/** Whoever takes work on must know when it is done. */
export function checkDoneWhen({ agent }: ToolContext, owner: string, doneWhen: string | undefined): void {
  if (owner === agent.id || isHumanId(owner) || doneWhen?.trim()) return;
  throwBadRequest('A task I give needs doneWhen: the outcome in one line – what exists or changed when it is done.');
}
