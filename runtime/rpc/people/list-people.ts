import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { personAnswer } from './managed-person.ts';

export const listPeople: Handler<'people.list'> = (_, context) => {
  const caller = chatCallerOf(context);
  return context.services.people
    .list()
    .filter(({ status }) => status !== 'revoked' || caller.person?.role !== 'member')
    .map((person) => personAnswer(caller, person));
};
