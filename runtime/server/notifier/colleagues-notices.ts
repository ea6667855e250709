import type { Hearer, Notice } from '../../../common/notices.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { callingDeviceId, callingPersonId } from '../../visibility/caller.ts';

const mostAtOnce = 5;
const windowMs = 5 * minuteMs;

interface Told {
  since: number;
  count: number;
  /** Of those that wait. */
  first?: { hearer: Hearer; notice: Notice };
  held: number;
}

/** What one colleague's devices cause rings a few times within minutes, and then once for all the rest. */
export class ColleaguesNotices {
  readonly #told = new Map<string, Told>();
  readonly #waiting = new Set<() => void>();

  constructor(
    private readonly services: Pick<Services, 'clock' | 'pcs' | 'people' | 'log'>,
    private readonly timers: Timers,
    private readonly tell: (hearer: Hearer, notice: Notice) => void,
  ) {}

  /** Whether the notice waits for the others. */
  holds(hearer: Hearer, notice: Notice): boolean {
    const person = this.#sender();
    if (!person) return false;
    const now = this.services.clock.now();
    const known = this.#told.get(person);
    const told = known && Math.abs(now - known.since) < windowMs ? known : { since: now, count: 0, held: 0 };
    this.#told.set(person, told);
    if (++told.count <= mostAtOnce) return false;
    told.first ??= { hearer, notice };
    if (++told.held === 1) this.#wait(() => this.#tellRest(person, told));
    return true;
  }

  /** With the app, what it has yet to tell would be lost. */
  stop(): void {
    for (const tell of this.#waiting) tell();
  }

  #wait(tellRest: () => void): void {
    const tell = () => {
      if (this.#waiting.delete(tell)) guarded(this.services.log, "a colleague's other notices not told", tellRest);
    };
    this.#waiting.add(tell);
    this.timers.set(tell, windowMs);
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
      kind: first.notice.kind,
      title: `${held} more from ${name}`,
      body: 'They came within a few minutes. You find them in your chats and tasks.',
      route: '#/tasks',
    };
    if (held === 1) this.tell(first.hearer, first.notice);
    else this.tell(first.hearer, rest);
  }
}
