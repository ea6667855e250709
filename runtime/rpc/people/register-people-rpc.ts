import { peopleMethods } from '../../../common/methods/people.ts';
import { registrar } from '../registrar.ts';
import { removePerson, removePersonDevice, revokePerson, savePerson } from './change-people.ts';
import { listChatsOfPerson, listPeople, listPersonAudit } from './read-people.ts';

const managers = { secure: true, person: 'ceo' } as const;

export const registerPeopleRpc = registrar(peopleMethods, {
  'people.list': { agent: 'open', person: 'member', run: listPeople },
  'people.save': { ...managers, agent: 'setup', run: savePerson },
  'people.revoke': { ...managers, agent: 'setup', run: revokePerson },
  'people.remove': { ...managers, agent: 'setup', run: removePerson },
  'people.removeDevice': { ...managers, agent: 'setup', run: removePersonDevice },
  'people.audit': { ...managers, agent: 'open', run: listPersonAudit },
  'people.chats': { ...managers, agent: 'open', run: listChatsOfPerson },
});
