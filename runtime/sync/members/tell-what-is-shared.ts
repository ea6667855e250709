import { jsonObject } from '../../../common/columns.ts';
import { whatItGets } from '../../../common/devices/crossing-texts.ts';
import { plansLabel } from '../../../common/devices/crossings.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { origins } from '../../../common/origin.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { plansForMembers } from './plans-for-members.ts';

const title = 'See what your colleagues’ PCs have';

/**
 * Versions before 0.3.55 let people's PCs in without a word of what goes to them. The owner of such a company reads it in a
 * to-do, which is there once on all of their PCs.
 */
export function tellWhatIsShared(
  services: Pick<Services, 'db' | 'kv' | 'numbers' | 'pcs' | 'people' | 'accounts' | 'tasks' | 'log'>,
): void {
  const { db, numbers, pcs, people, tasks, log } = services;
  const tell = () => {
    const isOwners = numbers.user(numbers.self()?.user ?? 0)?.ref === humanId;
    if (!isOwners || !pcs.keepsCompanyDuties()) return;
    if (db.get('SELECT 1 FROM tasks WHERE title = ? AND created_by = ?', [title, systemId])) return;
    const hasPlans = plansForMembers(services).length > 0;
    const lines = db.all('SELECT id, name, scopes FROM people').flatMap(({ id, name, scopes }) => {
      const person = people.get(String(id));
      const isFromBefore = jsonObject<JsonObject>(scopes)?.plans === undefined;
      if (!person || person.owner || person.status !== 'active' || !isFromBefore) return [];
      const user = numbers.userOf(person.id)?.n;
      if (!numbers.devices().some((pc) => pc.kind === 'pc' && pc.user === user && pc.removedAt === undefined))
        return [];
      const gets = whatItGets(person.role === 'ceo' ? 'partnersPc' : 'colleaguesPc', `The PC of ${name}`);
      return `- ${gets}${person.role === 'member' && hasPlans ? ', and the sign-ins of your AI plans' : ''}`;
    });
    if (lines.length === 0) return;
    tasks.create({
      title,
      notes: `${lines.join('\n')}\n\nYou change it in Team: choose the person, then Edit. There, “${plansLabel}” gives or takes the sign-ins.`,
      assigneeKind: 'human',
      assigneeId: humanId,
      createdBy: systemId,
      origin: origins.system,
    });
  };
  guarded(log, 'what is shared was not told', () => db.tx(tell));
}
