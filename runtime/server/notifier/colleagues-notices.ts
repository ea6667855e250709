import type { Notice } from '../../../common/notices.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { callingDeviceId, callingPersonId } from '../../security/caller.ts';
import type { Services } from '../../services.ts';

const mostAtOnce = 5;
const windowMs = 5 * minuteMs;

interface Told {
  since: number;
  count: number;
  /** Of those that wait. */
  first?: Notice;
  held: number;
}

/** What one colleague's devices cause rings a few times within minutes, and then once for all the rest. */
export class ColleaguesNotices {
  readonly #told = new Map<string, Told>();

  constructor(
    private readonly services: Pick<Services, 'clock' | 'pcs' | 'people'>,
    private readonly timers: Timers,
    private readonly tell: (notice: Notice) => void,
  ) {}

  /** Whether the notice waits for the others. */
  holds(notice: Notice): boolean {
    const person = this.#sender();
    if (!person) return false;
    const now = this.services.clock.now();
    const known = this.#told.get(person);
    const told = known && Math.abs(now - known.since) < windowMs ? known : { since: now, count: 0, held: 0 };
    this.#told.set(person, told);
    if (++told.count <= mostAtOnce) return false;
    told.first ??= notice;
    if (++told.held === 1) this.timers.set(() => this.#tellRest(person, told), windowMs);
    return true;
  }

  #sender(): string | undefined {
    const { pcs } = this.services;
    const pc = pcs.store.get(callingDeviceId() ?? '');
    return callingPersonId() ?? (pc && pcs.roleOf(pc) === 'employee' ? pcs.memberAt(pc) : undefined);
  }

  #tellRest(person: string, told: Told): void {
    const { first, held } = told;
    Object.assign(told, { first: undefined, held: 0 });
    if (!first) return;
    const name = this.services.people.get(person)?.name ?? 'a colleague';
    const rest: Notice = {
      kind: first.kind,
      title: `${held} more from ${name}`,
      body: 'They came within a few minutes. You find them in your chats and tasks.',
      route: '#/tasks',
    };
    this.tell(held === 1 ? first : rest);
  }
}
