import { chatTitleFor } from '../../../common/chats/chat-title.ts';
import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { type PersonChatRow, peopleMethods } from '../../../common/methods/people.ts';
import type { Person } from '../../../common/records/person.ts';
import { isCeo } from '../../devices/company/company-rights.ts';
import { endOfLeading } from '../../devices/company/no-longer-leads.ts';
import { askToJoinAsCeo } from '../../devices/company/now-leads.ts';
import { removeDevices } from '../../devices/company/remove-devices.ts';
import { endPartnersWord } from '../../org/people/end-partners-word.ts';
import type { Services } from '../../services.ts';
import { chatsLeftByPerson, chatsOfPerson } from '../../storage/people-store.ts';
import { listPiles, settlePile } from '../../sync/members/piles.ts';
import { ceoSeesChat } from '../../visibility/ceo-chats.ts';
import { peopleFor } from '../../visibility/company-lists.ts';
import { personForColleague } from '../../visibility/person-for-colleague.ts';
import { checkAvatarImage } from '../agents/check-avatar-image.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import { readerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const savePerson: Handler<'people.save'> = async (params, context) => {
  const { services, extras } = context;
  const caller = chatCallerOf(context);
  const input = { ...params };
  if (caller.colleague && input.role) {
    throw new OstrelError('forbidden', 'The owner of the organisation gives and takes the CEO role.');
  }
  input.id &&= managedPersonId(services, caller, input.id);
  checkAvatarImage(services, caller, input.avatar, 'avatar');
  input.managerId &&= caller.real(input.managerId);
  const before = input.id === undefined ? undefined : services.people.get(input.id);
  // On a phone or browser, another CEO has none of the company's sign-ins, and gives none away.
  if (caller.colleague && input.scopes) input.scopes = { ...input.scopes, plans: before?.scopes.plans ?? false };
  const isDemoted = before && !before.owner && before.role === 'ceo' && input.role && input.role !== 'ceo';
  const isPromoted = before && !before.owner && before.role !== 'ceo' && input.role === 'ceo';
  const end = isDemoted && endOfLeading(services, extras.network.island, before);
  const person = services.people.save(input, caller.id);
  if (isDemoted) endPartnersWord(services, person.id);
  if (isPromoted) askToJoinAsCeo(services, person);
  if (end) await end(person);
  return personAnswer(caller, person);
};

const revokePerson: Handler<'people.revoke'> = async (params, context) => {
  const { services, extras } = context;
  const caller = chatCallerOf(context);
  const id = managedPersonId(services, caller, params.id);
  const { numbers, people } = services;
  const { owner, id: ref } = people.require(id);
  const user = owner ? undefined : numbers.userOf(ref)?.n;
  // Those without a key know this PC alone, where they end with the person.
  const devices = numbers.devices().flatMap((device) => (device.key && device.user === user ? device.ref : []));
  // A colleague who leads removes members, and nobody else's devices along with them.
  const isTheirs = (ref: string) => !isCeo(numbers.user(numbers.deviceByRef(ref)?.user ?? 0));
  const also = caller.colleague ? params.also?.filter(isTheirs) : params.also;
  const isAlone = devices.length === 0 && !also?.length;
  // Begun first: whoever they had brought in, and stays, keeps their links.
  const removing = isAlone ? undefined : removeDevices(services, extras.network.island, devices, also);
  try {
    return personAnswer(caller, people.revoke(id, caller.id));
  } finally {
    await removing;
  }
};

const removePerson: Handler<'people.remove'> = (params, context) => {
  context.services.people.remove(managedPersonId(context.services, chatCallerOf(context), params.id));
  return { ok: true };
};

const removePersonDevice: Handler<'people.removeDevice'> = async (params, context) => {
  const { services, extras } = context;
  const { deviceId } = params;
  const caller = chatCallerOf(context);
  const id = managedPersonId(services, caller, params.id);
  const { publicKey } = services.pcs.store.get(deviceId) ?? {};
  const person = services.people.removeDevice(id, deviceId, caller.id);
  // One with a key of its own would still link with the company's other PCs.
  if (publicKey) await extras.network.island.remove([deviceId]);
  return personAnswer(caller, person);
};

const listPeople: Handler<'people.list'> = (_, context) => {
  const caller = chatCallerOf(context);
  return peopleFor(context.services, readerOfCall(context)).map((person) => personAnswer(caller, person));
};

const listChatsOfPerson: Handler<'people.chats'> = (params, context) => {
  const { services } = context;
  const { db, chats, people } = services;
  const caller = chatCallerOf(context);
  const { id } = people.require(managedPersonId(services, caller, params.id));
  // At a partner's PC it is the partner who may join.
  const ownerId = caller.colleague ? humanId : caller.id;
  const rowOf = (chatId: string) => chatRow(services, { personId: id, ownerId }, chatId);

  const current = [...chatsOfPerson(db, id)].map(rowOf);
  const left = chatsLeftByPerson(db, id)
    .filter((chatId) => !chats.isMember(chatId, ownerId))
    .map((chatId): PersonChatRow => ({ ...rowOf(chatId), left: true }));
  const isOpenToCaller = (row: PersonChatRow) =>
    !caller.colleague || !row.withOwner || chats.isMember(row.id, caller.id) || ceoSeesChat(db, row.id);
  return [...current, ...left].filter(isOpenToCaller);
};

const listPersonAudit: Handler<'people.audit'> = (params, context) => {
  const caller = chatCallerOf(context);
  const id = managedPersonId(context.services, caller, params.id);
  const entries = context.services.people.audit(id, params.limit, params.skip).onThisPc;
  return entries.map((entry) => ({ ...entry, actor: caller.view(entry.actor) }));
};

const managers = { secure: true, colleague: 'ceo' } as const;
/** Agents prepare it, and the person presses. */
const personally = { ...managers, agent: 'person' } as const;

export const registerPeopleRpc = registrar(peopleMethods, {
  'people.list': { agent: 'open', colleague: 'member', run: listPeople },
  'people.save': { ...personally, run: savePerson },
  'people.revoke': { ...personally, lasts: false, run: revokePerson },
  'people.remove': { ...personally, lasts: false, run: removePerson },
  'people.removeDevice': { ...personally, lasts: false, run: removePersonDevice },
  'people.piles': { agent: 'open', run: (_, { services }) => listPiles(services) },
  'people.settlePile': {
    agent: 'person',
    lasts: false,
    async run({ id, take }, { services }) {
      await settlePile(services, id, take);
      return { ok: true };
    },
  },
  'people.audit': { ...managers, agent: 'open', run: listPersonAudit },
  'people.chats': { ...managers, agent: 'open', run: listChatsOfPerson },
});

function chatRow(
  { chats, people, agents, tasks }: Services,
  { personId, ownerId }: { personId: string; ownerId: string },
  chatId: string,
): PersonChatRow {
  const chat = chats.require(chatId);
  const memberIds = chats.conversationStore.members(chatId, true).map(({ memberId }) => memberId);
  const nameOf = (memberId: string) => people.nameOf(memberId) ?? agents.get(memberId)?.name;
  const taskTitle = tasks.repo.titles([chatId]).get(chatId);
  return {
    id: chatId,
    title: chat.title.trim() || chatTitleFor(chat, chats.members(chatId), personId, nameOf, taskTitle),
    members: memberIds.map((memberId) => nameOf(memberId) ?? 'Former member'),
    withOwner: memberIds.includes(ownerId),
    ...(isDirectChat(chat) && { direct: true }),
  };
}

/** The real id of the person a call is about. The owner manages everybody, a CEO only the members. */
function managedPersonId({ people }: Services, caller: ChatCallerView, id: string): string {
  if (!caller.colleague) return id;
  const personId = caller.real(id);
  if (people.require(personId).role !== 'ceo') return personId;
  throw new OstrelError('forbidden', 'The owner of the organisation changes the CEOs.', { details: { personId } });
}

function personAnswer({ colleague: viewer }: ChatCallerView, person: Person): Person {
  return viewer ? personForColleague(viewer.id, person, viewer.role === 'ceo') : person;
}
