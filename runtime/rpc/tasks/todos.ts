import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import {
  readId,
  readNumber,
  readOptionalEnum,
  readOptionalId,
  readOptionalNumber,
  readOptionalString,
  readString,
  rejectParam,
} from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { repeatPresets } from '../../../common/tasks/repeat-presets.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { RpcHandler, RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { removeOwnTodo } from '../../tasks/asks/remove-own-todo.ts';
import { is, nullable, takes, takesOnly } from '../schema.ts';
import { requireTask, taskField } from './task-params.ts';

const maxSnoozeMinutes = 43_200;

const listParams = takes("Lists the person's open to-dos of all chats.", { limit: nullable(is.integer()) });
const stopParams = takes('Ends a repeating timer to-do.', { id: is.id }, ['id']);
const removeParams = takes('Removes a to-do that the person added for themselves.', { id: is.id }, ['id']);

const widgetParams = takes(
  "Gives a person's to-do a widget of another type.",
  { id: is.id, type: is.text(), repeat: nullable(is.oneOf(repeatPresets)) },
  ['id', 'type'],
);

const snoozeParams = takesOnly('Moves a to-do, named by id or by its block, by minutes or until a time.', {
  id: nullable(is.id),
  messageId: nullable(is.id),
  blockIndex: nullable(is.integer()),
  minutes: nullable(is.integer()),
  until: nullable(is.integer()),
});

const declineParams = takesOnly(
  'Declines a to-do, and tells the agent that asked.',
  { id: is.id, reason: nullable(is.text()), clientId: nullable(is.text()) },
  ['id'],
);

export function addTodoMethods(registry: RpcRegistry): void {
  registry.add('todos.list', { agent: 'open', params: listParams }, (params, { services }) =>
    services.tasks.todos(readOptionalNumber(params, 'limit', { min: 1, max: 200 })),
  );

  registry.add('todos.changeWidget', { agent: 'open', params: widgetParams }, (params, { services }) => {
    const { id } = requireTask(services, params);
    const type = readString(params, 'type', { max: 40 });
    return services.tasks.changeWidget(id, type, readOptionalEnum(params, 'repeat', repeatPresets));
  });

  registry.add('todos.snooze', { agent: 'open', params: snoozeParams }, snooze);

  registry.add('todos.stopRepeating', { agent: 'open', params: stopParams }, (params, { services }) =>
    services.tasks.stopRepeating(requireTask(services, params).id, humanId),
  );

  registry.add('todos.decline', { agent: 'open', params: declineParams }, (params, { services }) => {
    const { id: taskId } = requireTask(services, params);
    const answer = declineFromReason(readOptionalString(params, 'reason', { max: 500, allowEmpty: true }));
    const input = { taskId, answer, by: humanId, clientId: taskField.clientId(params), decline: true };
    return services.tasks.answer(input) ?? services.tasks.requireView(taskId);
  });

  registry.add('todos.remove', { agent: 'open', params: removeParams }, (params, { services }) => {
    removeOwnTodo(services.tasks, requireTask(services, params).id);
    return { ok: true };
  });
}

const snooze: RpcHandler = (params, { services }) => {
  const minutes = readOptionalNumber(params, 'minutes', { min: 1, max: maxSnoozeMinutes });
  const until = readOptionalNumber(params, 'until', { min: 0 });
  if ((minutes === undefined) === (until === undefined)) rejectParam('minutes', 'either minutes or until');
  const todo = readOptionalId(params, 'id')
    ? requireTask(services, params).id
    : { messageId: readId(params, 'messageId'), blockIndex: readNumber(params, 'blockIndex', { min: 0, max: 1000 }) };
  const now = services.clock.now();
  return services.tasks.snooze(todo, until ?? now + (minutes ?? 0) * minuteMs, now);
};
