import type { EventName, RuntimeEvents } from '../../common/events.ts';
import { humanId } from '../../common/ids.ts';
import { personFromRow } from '../../common/records/person.ts';
import type { NewChat } from '../../runtime/org/chats/create-chat.ts';
import type { NewLine } from '../../runtime/org/chats/lines/send-line.ts';
import type { Environment } from '../../runtime/outside/addresses.ts';
import { PeopleStore } from '../../runtime/storage/people-store.ts';
import { type StandIns, testServices } from './test-services.ts';

/** The real container with the manager Mara, her reports Ben and Ida, Theo who works alone, and the colleague Ann. */
export async function testCompany(standIns: StandIns = {}, env?: Environment) {
  const services = await testServices(standIns, env);
  const hire = (name: string, managerId?: string) => services.agents.create({ name, managerId, createdBy: humanId }).id;
  const mara = hire('Mara');
  const [ben, ida, theo] = [hire('Ben', mara), hire('Ida', mara), hire('Theo')];
  const ann = 'per_ann00000';
  new PeopleStore(services.db).save(
    personFromRow({
      id: ann,
      name: 'Ann',
      status: 'active',
      scopes: '{"spaces":"allButPrivate"}',
      created_at: 1,
      updated_at: 1,
    }),
  );
  return {
    services,
    mara,
    ben,
    ida,
    theo,
    ann,
    /** A named chat of the owner and these agents. */
    chat: (agentIds: string[], more: Partial<NewChat> = {}) =>
      services.chats.create({ title: 'Launch', agentIds, createdBy: humanId, ...more }).id,
    /** A line of the owner, unless `authorId` says otherwise. */
    say: (conversationId: string, body: string, more: Partial<NewLine> = {}) =>
      services.chats.send({ conversationId, authorId: humanId, body, ...more }),
    /** Why each agent that has a wake is woken, by name: `{ Mara: 'message review' }`. */
    woken(): Record<string, string> {
      const reasons = services.agents.list().map(({ id, name }) => [
        name,
        services.wakes
          .list(id)
          .map(({ reason }) => reason)
          .join(' '),
      ]);
      return Object.fromEntries(reasons.filter(([, why]) => why));
    },
    /** Takes an agent's due wakes out of the queue, and gives those whose note begins so. */
    takeWakes(agentId: string, noteStart = '') {
      const wakes = services.wakes.claim(agentId);
      services.wakes.done(wakes.map(({ id }) => id));
      return wakes.filter(({ note = '' }) => note.startsWith(noteStart));
    },
    /** The data of one event from now on. */
    heard<Name extends EventName>(event: Name): RuntimeEvents[Name][] {
      const all: RuntimeEvents[Name][] = [];
      services.bus.on(event, (data) => all.push(data));
      return all;
    },
  };
}

export type TestCompany = Awaited<ReturnType<typeof testCompany>>;

/** The test company of the owner Dana, in Berlin, where it is Monday 2 March, 10:00. */
export async function danasCompany(standIns: StandIns = {}) {
  const company = await testCompany(standIns);
  const zone = 'Europe/Berlin';
  company.services.settings.update({ profile: { name: 'Dana', timezone: zone } });
  return { ...company, zone, now: company.services.clock.now() };
}
