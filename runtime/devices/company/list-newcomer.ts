import { newId } from '../../../common/ids.ts';
import { topManager } from '../../../common/org/top-manager.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import type { NewPerson } from '../../../common/records/pairing.ts';
import { quoted } from '../../../common/text/wording.ts';
import { guarded } from '../../../machine/log/log.ts';
import { ensureUserNumber } from '../../numbers/ensure-user-number.ts';
import type { Services } from '../../services.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import { keepsCompany } from '../../sync/members/seat.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

/**
 * Somebody new, whose device is let in here. On a member's PC, also once that member leads, they are in the company's lists
 * alone: its own PCs keep the records of people, and this PC's are the member's.
 */
export function createNewcomer(
  services: Pick<Services, 'clock' | 'log' | 'db' | 'kv' | 'numbers' | 'agents' | 'wakes' | 'people'>,
  person: NewPerson,
): string {
  const { db, clock, log, numbers, people } = services;
  if (isMembersPc(db)) {
    const { managerId: _, role = 'member', ...told } = person;
    const [ref, addedAt] = [newId('per', clock.now()), clock.now()];
    const n = ensureUserNumber(db, ref, 'human', addedAt);
    numbers.put({ list: 'users', entry: { n, ref, kind: 'human', ...told, role, status: 'active', addedAt } });
    return ref;
  }
  const { id, name, title } = people.save({ ...person });
  guarded(log, 'a new member was not welcomed', () => welcomeMember(services, { id, name, title }));
  return id;
}

/** On the company's own PCs: records the person of a device that a member's PC has let in. */
export function recordNewcomer(
  { db, numbers, people }: Pick<Services, 'db' | 'numbers' | 'people'>,
  device: DeviceEntry,
): void {
  const [self, user] = [numbers.self()?.device ?? 0, numbers.user(device.user)];
  // What another of these PCs has recorded comes from there.
  const isRecordedElsewhere = device.addedBy !== self && keepsCompany(db, device.addedBy ?? 0);
  if (user?.kind === 'human' && user.status === 'active' && keepsCompany(db, self) && !isRecordedElsewhere)
    people.adopt(user);
}

const welcomed = 'member-welcome';

/** Has the head agent look after somebody new, once. */
function welcomeMember(
  { db, kv, agents, wakes, clock }: Pick<Services, 'clock' | 'db' | 'kv' | 'agents' | 'wakes'>,
  { id, name, title }: { id: string; name: string; title: string },
): boolean {
  const head = topManager(agents.list());
  if (!head || kv.has(welcomed, id)) return false;
  // They may have named themselves, and this wakes the agent for the owner.
  const label = quoted(title ? `${name} · ${title}` : name, 60);
  const note = `${label} (${id}) just joined our organisation. A personal manager or assistant of their own is mine to set up, as the head-of-staff skill shows: who they are for this person, reporting to them, a first line – and one line to them saying who works for them now.`;
  db.tx(() => {
    const origin = { source: 'people', label: 'Someone joined' };
    wakes.wake({
      agentId: head.id,
      reason: 'event',
      coalesceKey: `${welcomed}:${id}`,
      origin,
      note,
      wokenBy: ownersWords,
    });
    kv.set(welcomed, id, { at: clock.now(), agentId: head.id }, clock.now());
  });
  return true;
}
