import { readIdList, readOptionalBoolean, readOptionalString } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { nextMorning } from '../../../common/time/next-morning.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { personZone } from '../../storage/person-zone.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { readTaskTime } from './task-params.ts';

const ids = is.list(is.id, 200);

const answerParams = takesOnly(
  'Answers a "Waiting on you" card, named by the ids of its tasks.',
  { ids, reply: nullable(is.text()), choice: nullable(is.text()), decline: nullable(is.boolean) },
  ['ids'],
);

const laterParams = takesOnly(
  'Puts a "Waiting on you" card off, by default until 09:00 tomorrow.',
  { ids, until: nullable(is.integer()) },
  ['ids'],
);

export function addCardMethods(registry: RpcRegistry): void {
  registry.add('tasks.answerCard', { agent: 'open', params: answerParams }, (params, { services }) => {
    const answer = {
      ids: readIdList(params, 'ids'),
      reply: readOptionalString(params, 'reply', { max: 4000, multiline: true, allowEmpty: true }),
      choice: readOptionalString(params, 'choice', { max: 300 }),
      decline: readOptionalBoolean(params, 'decline'),
    };
    return services.tasks.answerCard(answer, humanId);
  });

  registry.add('tasks.laterCard', { agent: 'open', params: laterParams }, (params, { services }) => {
    const taskIds = readIdList(params, 'ids');
    const until = readTaskTime(params, 'until') ?? nextMorning(services.clock.now(), personZone(services));
    return services.tasks.laterCard(taskIds, until, humanId);
  });
}
