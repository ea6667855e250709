import { hasSecretField, isAccessRequestTodo } from '../../../../common/blocks/ask-rules.ts';
import { asObject, type JsonObject } from '../../../../common/json.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { KeptCall } from './stored-press.ts';

/**
 * What must never wait for a link: a yes to an agent's step, which would let it through hours later, and whatever holds what was
 * typed as a secret, which no browser keeps. `asked` is a question that stands in a line alone.
 */
export function countsNow(call: KeptCall, tasks: readonly (Task | undefined)[], asked?: JsonObject): boolean {
  if (!isAnswer(call)) return false;
  const widgets = [asked, ...tasks.map((task) => task?.widget)].map(asObject);
  if (widgets.some(hasSecretField)) return true;
  const opens = tasks.some((task) => task && (isRequest(task) || isAccessRequestTodo(task)));
  return (opens || widgets.some(({ type }) => type === 'approve')) && !saysNo(call);
}

function isAnswer({ method }: KeptCall): boolean {
  return method === 'tasks.finish' || method === 'tasks.answerCard' || method === 'blocks.answer';
}

function saysNo({ params }: KeptCall): boolean {
  const { status, decline, choice, answer } = asObject(params);
  const given = asObject(answer);
  return (
    status === 'dropped' || decline === true || [choice, given.choice].includes('decline') || given.approved === false
  );
}
