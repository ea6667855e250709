import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { takes } from '../schema.ts';
import { personAnswer } from './managed-person.ts';

const listParams = takes('Lists the people of the organisation, the owner first.');

export function addListPeople(registry: RpcRegistry): void {
  registry.add('people.list', { agent: 'open', person: 'member', params: listParams }, (_, context) => {
    const caller = chatCallerOf(context);
    return context.services.people
      .list()
      .filter(({ status }) => status !== 'revoked' || caller.person?.role !== 'member')
      .map((person) => personAnswer(caller, person));
  });
}
