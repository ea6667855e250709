import { OstrelError } from '../../../../common/errors.ts';
import { readFields, sentOf } from '../../../../common/fields/fields.ts';
import { chatMethods } from '../../../../common/methods/chats.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import { noteMethods } from '../../../../common/methods/notes.ts';
import type { Member } from '../../../../common/records/conversation.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Services } from '../../../services.ts';
import { chatOfCompany } from '../../../sync/members/company-room.ts';
import { personChatView } from '../../callers/chat-caller.ts';
import { notesAs } from '../../memory/notes.ts';
import { changeMembersAsPerson } from './change-members.ts';

const method = 'chats.members';

/** From a member's own PC: the company decides who is in its chats. The change comes back with the chat. */
export async function askCompany(
  { devices }: Services,
  companyPc: string,
  params: ParamsOf<typeof method>,
): Promise<Member[]> {
  return (await devices.call(companyPc, method, sentOf(params))) as Member[];
}

/** What members ask from their own PCs, as they would on the page. */
export function registerMembersPeer(services: Services): void {
  const { devices, pcs, people } = services;
  const memberAt = (caller: string): Person => {
    const person = people.repo.get(pcs.store.get(caller)?.personId ?? '');
    if (person && person.status !== 'revoked') return person;
    throw new OstrelError('forbidden', 'Only members of the company change its chats from their PCs.');
  };
  const notesOf = (caller: string, { conversationId, text }: { conversationId: string; text?: string }) => {
    const request = { conversationId: chatOfCompany(conversationId), text };
    return { ...notesAs(personChatView(services, memberAt(caller)), services, request), conversationId };
  };
  const { 'notes.get': get, 'notes.save': save } = noteMethods;
  devices.register('notes.get', async (sent, caller) => notesOf(caller, readFields(get.fields, sent)));
  devices.register('notes.save', async (sent, caller) => notesOf(caller, readFields(save.fields, sent)));
  devices.register(method, async (sent, caller) => {
    const person = memberAt(caller);
    const params = readFields(chatMethods[method].fields, sent) as ParamsOf<typeof method>;
    const { id, add, remove, lead } = params;
    return changeMembersAsPerson(services, person, { id: chatOfCompany(id), add, remove, lead });
  });
}
