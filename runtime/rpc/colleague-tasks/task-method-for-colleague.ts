import { sentOf } from '../../../common/fields/fields.ts';
import { rejectUnknownParams } from '../../../common/fields/params.ts';
import { isGiven } from '../../../common/json.ts';
import type { Method, ParamsOf, Result } from '../../../common/methods/methods.ts';
import type { Person } from '../../../common/records/person.ts';
import type { TaskView } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { idFromColleague } from '../../visibility/ids-for-colleague.ts';
import { taskForColleague } from '../../visibility/task-for-colleague.ts';
import { requireColleague } from '../callers/who-calls.ts';
import type { Handler } from '../registrar.ts';

type TaskMethod = { [Name in Method]: Result<Name> extends TaskView | TaskView[] ? Name : never }[Method];

/** Whether colleagues say this, field by field: what the page sends along for everybody must not end their call. */
type SaidByColleagues<Name extends Method> = Record<keyof ParamsOf<Name> & string, boolean>;

/**
 * A colleague's variant of a task method: the caller is checked first, then the keys when they are listed, and no
 * task leaves but as that colleague sees it.
 */
export function forColleague<Name extends TaskMethod>(
  said: SaidByColleagues<Name> | undefined,
  handler: (params: ParamsOf<Name>, colleague: Person, services: Services) => Result<Name> | Promise<Result<Name>>,
): Handler<Name> {
  const keys = said && Object.keys(said).filter((key) => said[key as keyof typeof said]);
  return async (params, context) => {
    const colleague = requireColleague(context);
    const sent = sentOf(params);
    if (keys) rejectUnknownParams(sent, keys);
    const answer = (await handler(params, colleague, context.services)) as TaskView | TaskView[];
    const shown = (task: TaskView) => taskForColleague(context.services, colleague.id, task);
    return (Array.isArray(answer) ? answer.map(shown) : shown(answer)) as Result<Name>;
  };
}

/** A colleague who names nobody means themselves, also where the owner has to name somebody. */
export function colleagueTarget(colleague: Person, params: { to?: string }): string {
  const to = (isGiven(sentOf(params).to) && params.to) || 'me';
  return to === 'me' ? colleague.id : idFromColleague(colleague.id, to);
}
