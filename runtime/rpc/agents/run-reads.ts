import { throwNotFound } from '../../../common/errors.ts';
import { readId, readOptionalNumber } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { activityWithChats } from '../../turns/agent-activity.ts';
import { agentActivityLog } from '../../turns/journal/agent-activity-log.ts';
import { activityForPerson } from '../callers/activity-for-person.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { is, nullable, takes, takesOnly } from '../schema.ts';

const runsParams = takes("Lists an agent's runs, the newest first.", { id: is.id, limit: nullable(is.integer()) }, [
  'id',
]);
const logParams = takesOnly(
  'Gives a page of what an agent did: runs with their items. before leads to older pages.',
  { id: is.id, before: nullable(is.integer()) },
  ['id'],
);

export function addRunReadMethods(registry: RpcRegistry): void {
  registry.add(
    'agents.activity',
    { agent: 'open', person: 'member', params: takes('Lists the turns that run now.') },
    (_, context) => {
      const { services } = context;
      const person = personCallerOf(context);
      const entries = activityWithChats(services.bus, services.dispatcher.activity());
      return person ? activityForPerson(services, person.id, entries) : entries;
    },
  );

  registry.add('agents.runs', { agent: 'open', params: runsParams }, (params, { services }) => {
    const agent = services.org.require(readId(params));
    return services.runs.listTopLevel(agent.id, readOptionalNumber(params, 'limit', { min: 1, max: 200 }) ?? 50);
  });

  registry.add('agents.log', { agent: 'open', params: logParams }, (params, { services }) => {
    const agent = services.org.require(readId(params));
    return agentActivityLog(services.db, agent.id, { before: readOptionalNumber(params, 'before', { min: 0 }) });
  });

  registry.add(
    'runs.items',
    { agent: 'open', params: takes('Lists the steps of a run.', { runId: is.id }, ['runId']) },
    (params, { services }) => {
      const runId = readId(params, 'runId');
      return services.runs.get(runId) ? services.runs.items(runId) : throwNotFound('Run', { runId });
    },
  );
}
