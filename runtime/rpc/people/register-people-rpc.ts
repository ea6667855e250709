import { peopleMethods } from '../../../common/methods/people.ts';
import { listPiles, settlePile } from '../../sync/members/piles.ts';
import { registrar } from '../registrar.ts';
import { removePerson, removePersonDevice, revokePerson, savePerson } from './change-people.ts';
import { listChatsOfPerson, listPeople, listPersonAudit } from './read-people.ts';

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
