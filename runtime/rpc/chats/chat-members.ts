import { humanId } from '../../../common/ids.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { changeMembersAsPerson } from './colleagues/change-members.ts';

export const changeMembers: Handler<'chats.members'> = (params, context) => {
  const { person } = chatCallerOf(context);
  if (person) return changeMembersAsPerson(context.services, person, params);
  const { id, add, remove, lead } = params;
  return context.services.chats.setMembers(id, { add, remove, lead: lead ?? undefined }, humanId);
};
