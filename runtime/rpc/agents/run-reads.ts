import { throwNotFound } from '../../../common/errors.ts';
import { workEverywhere } from '../../turns/agent-activity.ts';
import { agentActivityLog } from '../../turns/journal/agent-activity-log.ts';
import { activityForPerson } from '../callers/activity-for-person.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';

export const listActivity: Handler<'agents.activity'> = (_, context) => {
  const { services } = context;
  const person = personCallerOf(context);
  const entries = workEverywhere(services);
  return person ? activityForPerson(services, person.id, entries) : entries;
};

export const listRuns: Handler<'agents.runs'> = (params, { services }) =>
  services.runs.listTopLevel(services.org.require(params.id).id, params.limit ?? 50);

/** An agent's own turns come one after another, so here a time is enough to page by. */
export const getAgentLog: Handler<'agents.log'> = (params, { services }) => {
  const { id } = services.org.require(params.id);
  const { runs, items, earlier } = agentActivityLog(services.db, id, { before: params.before });
  return { runs, items, ...(earlier && { before: runs[0]?.startedAt }) };
};

export const listRunItems: Handler<'runs.items'> = ({ runId }, { services }) =>
  services.runs.get(runId) ? services.runs.items(runId) : throwNotFound('Run', { runId });
