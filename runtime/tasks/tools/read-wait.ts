import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOpenTask } from '../../../common/tasks/task-state.ts';
import { nextMorning } from '../../../common/time/next-morning.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { NewWait } from '../work/changes/new-task.ts';
import { teamWord } from '../work/giving/work-target.ts';
import { readOwner } from './read-owner.ts';
import { readTime } from './read-time.ts';

const taskIds = /\btask_[a-z0-9]{8,40}\b|\b\d+\.\d+\.\d+\b/g;

interface ReadWait {
  waitingOn: NewWait;
  /** Tells the agent of a follow-up time that it did not choose. */
  followUp?: string;
}

/** `task` is the one that will wait, when it exists already. */
export function readWait(context: ToolContext, text: string, untilText: string | undefined, task?: Task): ReadWait {
  const why = text.trim() || throwBadRequest('A wait names what it waits on, in one line.');
  const wait = waitOf(context, why, task?.id);
  const earlier = task?.waitingOn?.on === wait.on && task.waitingOn.why === why ? task.waitingOn : undefined;
  const time = readTime(context, 'until', untilText);
  const until = time === undefined ? earlier?.until : time?.at;
  if (until !== undefined) {
    const followedUp = (until === earlier?.until && earlier.followedUp) || undefined;
    return { waitingOn: dropUndefined({ ...wait, until, followedUp }) };
  }
  if (wait.on !== 'outside') return { waitingOn: wait };
  const { services } = context;
  return {
    waitingOn: { ...wait, until: nextMorning(services.clock.now(), personZone(services)) },
    followUp: 'Default follow-up: tomorrow at 09:00 local.',
  };
}

function waitOf(context: ToolContext, why: string, ownId: string | undefined): NewWait {
  const name = /^([^:–\r\n]{1,60})[:–]/.exec(why)?.[1];
  const who = name && attempt(() => readOwner(context, name));
  if (who && who !== context.agent.id && who !== teamWord) return { on: 'who', who, why };
  const ids = [...new Set(why.match(taskIds))].filter((id) => {
    const named = context.services.tasks.repo.get(id);
    return named && id !== ownId && isOpenTask(named);
  });
  return ids.length > 0 ? { on: 'task', ids, why } : { on: 'outside', why };
}
