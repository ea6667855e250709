import { jsonObject } from '../../../common/columns.ts';
import { whatItGets } from '../../../common/devices/crossing-texts.ts';
import { plansLabel } from '../../../common/devices/crossings.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { origins } from '../../../common/origin.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { others, PartTimes } from '../parts/part-times.ts';
import { plansForMembers } from './plans-for-members.ts';

/** One to-do for the company, whichever of the owner's PCs makes it. */
const id = 'task_sharedwithcolleagues';
const told = ['sync.told', id] as const;

/**
 * Versions before 0.3.55 let people in without a word of what goes to them. The owner of such a company reads it in a to-do,
 * which is there once on all of their PCs.
 */
export function tellWhatIsShared(
  services: Pick<
    Services,
    'db' | 'kv' | 'clock' | 'numbers' | 'people' | 'accounts' | 'tasks' | 'sync' | 'workStop' | 'log'
  >,
): void {
  const { db, kv, clock, numbers, tasks, sync, workStop, log } = services;
  const { units } = sync.records;
  const tell = () => {
    const isOwners = numbers.user(numbers.self()?.user ?? 0)?.ref === humanId;
    if (!isOwners || workStop.isClosed || kv.has(...told)) return;
    // Another PC has told it, and the owner may have deleted it since.
    const isTold = units.get('tasks', id) !== undefined || tasks.repo.get(id) !== undefined;
    const lines = isTold ? [] : whatPeopleHave(services);
    if (!isTold && lines.length === 0) return;
    kv.set(...told, true, clock.now());
    if (isTold) return;
    tasks.create(
      {
        title: 'See what your colleagues get',
        notes: `${lines.join('\n')}\n\nYou change it in Team: choose the person, then Edit. There, “${plansLabel}” gives or takes the sign-ins of your AI plans.`,
        assigneeKind: 'human',
        assigneeId: humanId,
        createdBy: systemId,
        origin: origins.system,
      },
      { id },
    );
    db.afterCommit(yieldToOthers);
  };
  /** A PC that was away has yet to hear that the to-do was done or deleted, which is to stand. */
  function yieldToOthers(): void {
    sync.records.settle();
    const unit = units.get('tasks', id);
    if (!unit) return;
    new PartTimes(services, 'tasks').note(id, { [others]: 0 });
    sync.records.stamp({ ...unit, at: 0 });
  }
  guarded(log, 'what is shared was not told', () => db.tx(tell));
}

/** Those whom an older version let in. */
function whatPeopleHave(services: Pick<Services, 'db' | 'kv' | 'numbers' | 'people' | 'accounts'>): string[] {
  const { db, numbers, people } = services;
  const hasPlans = plansForMembers(services).length > 0;
  return db.all('SELECT id, scopes FROM people').flatMap(({ id: personId, scopes }) => {
    const person = people.get(String(personId));
    const isFromBefore = jsonObject<JsonObject>(scopes)?.plans === undefined;
    if (!person || person.owner || person.status !== 'active' || !isFromBefore) return [];
    const { name, role, devices = [] } = person;
    const user = numbers.userOf(person.id)?.n;
    const hasPc = numbers.devices().some((pc) => pc.kind === 'pc' && pc.user === user && pc.removedAt === undefined);
    if (role === 'ceo') return hasPc ? `- ${whatItGets('partnersPc', `The PC of ${name}`)}` : [];
    if (!hasPc && devices.length === 0) return [];
    const plans = hasPc && hasPlans ? ', and their PC the sign-ins of your AI plans' : '';
    return `- ${whatItGets(hasPc ? 'colleaguesPc' : 'colleaguesPhone', name)}${plans}`;
  });
}
