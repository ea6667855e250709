import { throwNotFound } from '../../../common/errors.ts';
import { activityWithChats } from '../../turns/agent-activity.ts';
import { agentActivityLog } from '../../turns/journal/agent-activity-log.ts';
import { activityForPerson } from '../callers/activity-for-person.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';

export const listActivity: Handler<'agents.activity'> = (_, context) => {
  const { services } = context;
  const person = personCallerOf(context);
  const entries = activityWithChats(services.bus, services.turns.activity());
  return person ? activityForPerson(services, person.id, entries) : entries;
};

export const listRuns: Handler<'agents.runs'> = (params, { services }) =>
  services.runs.listTopLevel(services.org.require(params.id).id, params.limit ?? 50);

export const getAgentLog: Handler<'agents.log'> = (params, { services }) =>
  agentActivityLog(services.db, services.org.require(params.id).id, { before: params.before });

export const listRunItems: Handler<'runs.items'> = ({ runId }, { services }) =>
  services.runs.get(runId) ? services.runs.items(runId) : throwNotFound('Run', { runId });
