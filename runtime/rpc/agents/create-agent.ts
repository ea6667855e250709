import { OstrelError } from '../../../common/errors.ts';
import { isHumanId, isPersonId } from '../../../common/ids.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { agentForCaller } from './agent-for-caller.ts';

export const createAgent: Handler<'agents.create'> = (params, context) => {
  const { org, db } = context.services;
  const caller = chatCallerOf(context);
  const input = { ...params, createdBy: caller.id };
  if (input.home !== undefined && context.scope.kind !== 'owner') {
    throw new OstrelError('forbidden', 'Choose the home folder in the app on this PC.');
  }
  if (!caller.person) return org.create(input);

  // Only an agent can be named as manager of a hire; a person takes over in a second step, or the hire is undone.
  const managerId = input.managerId && caller.real(input.managerId);
  const agent = db.tx(() => {
    const hired = org.create({ ...input, managerId: isHumanId(managerId) ? undefined : managerId });
    return isPersonId(managerId) ? org.update(hired.id, { managerId }) : hired;
  });
  return agentForCaller(caller, agent);
};
