import type { Agent } from '../../../common/records/agent.ts';
import type { Task } from '../../../common/records/task.ts';
import { checklistOf } from '../../../common/tasks/steps.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import { brief, countOf } from '../../../common/text/cut-text.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { dayAndTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { titleAndId } from '../work/texts.ts';

/** What a manager reads about stuck work; `between` is the manager who stands between the reader and the owner. */
export function stuckNote(services: Services, task: Task, since: number, now: number, between?: Agent): string {
  const owner = memberDisplayName(services, assigneeOf(task));
  const days = countOf(Math.floor((now - since) / dayMs), 'day');
  const work = `${task.kind === 'quest' ? 'Quest' : 'To-do'} ${titleAndId(task, 120)}`;
  const reportsTo = between ? `${between.name}, who reports to me` : 'me';
  return [
    `Stuck for ${days}: ${work}, owner ${owner}, nothing moved since ${dayAndTime(since, personZone(services), now)}.`,
    `Next step: ${nextStep(task)}`,
    `${owner} reports to ${reportsTo}; I help it move – ask, unblock, re-plan, give it to someone else or drop it with a reason – without asking the person for a hand.`,
  ].join('\n');
}

function nextStep({ ledger, status, waitingOn, notes }: Task): string {
  const short = (text = '') => brief(text, 160);
  const why = status === 'waiting' && short(waitingOn?.why);
  const step = checklistOf(ledger).find(({ done }) => !done);
  return short(step?.text) || (why && `waiting – ${why}`) || short(notes) || 'none written down';
}
