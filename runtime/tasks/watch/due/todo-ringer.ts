import { setFields } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { LastingNotice } from '../../../../common/notices.ts';
import { listPortion } from '../../../../common/portion.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isLate } from '../../../../common/schedules/late.ts';
import { assigneeOf, isClosedStatus, isPaused } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { effectiveAt } from '../../../../common/time/day-start.ts';
import { dayMs, minuteMs } from '../../../../common/time/durations.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { settingsOf } from '../../../sync/kinds/settings/settings-kind.ts';
import { isClosedHere } from '../../../sync/members/companys-part.ts';
import { wakeOrNotify } from '../../work/wake-or-notify.ts';

/** After a start or sleep, another PC gets this long to say that it has rung already. */
const graceMs = minuteMs;

/** What comes due so soon after is told along. */
const joinedMs = 6000;
const maxTitles = 5;
const dueNotice = { kind: 'todo', due: true, route: '#/tasks' } as const;

/** Rings each of people's to-dos once for its time. */
export class TodoRinger {
  readonly #notices = new DueNotices();
  #backAt = 0;

  constructor(private readonly services: Services) {}

  /** What came due before now waits for the end of the grace. */
  holdOverdue(): void {
    this.#backAt = this.services.clock.now();
  }

  /** Nothing for a task that has rung for its time, or that does not ring. */
  ringTime(task: Task): number | undefined {
    const { at, minutes, ledger } = task;
    if (at === undefined || task.assigneeKind !== 'human' || isClosedStatus(task.status) || isPaused(task))
      return undefined;
    const ringedAt = ledger.ringedAt ?? Number.NEGATIVE_INFINITY;
    // Every overdue to-do comes by here at each ring; most need no look at the calendar.
    if (ringedAt === at || isClosedHere(this.services, task.id)) return undefined;
    const { workStart } = settingsOf(this.services, assigneeOf(task)).day;
    const ringAt = effectiveAt({ at, minutes }, personZone(this.services), workStart);
    return ringedAt < ringAt ? ringAt : undefined;
  }

  /** Whichever this PC rings next, for one person or for all. */
  nextRing(person?: string): { task: Task; at: number } | undefined {
    const { clock, pcs, tasks } = this.services;
    const now = clock.now();
    let next: { task: Task; at: number } | undefined;
    // One for a day stands at its midnight, and rings when the day starts.
    for (const task of tasks.repo.ringsDue(Number.MAX_SAFE_INTEGER, now - dayMs)) {
      if (next && next.at <= (task.at ?? 0)) break;
      const ringAt = this.ringTime(task);
      if (ringAt === undefined || !pcs.seesTo(task.id) || (person && assigneeOf(task) !== person)) continue;
      const at = ringAt > now ? ringAt : this.#backAt + graceMs;
      if (at > now && (!next || at < next.at)) next = { task, at };
    }
    return next;
  }

  /** Rings what is due; `next` is when to look again. */
  ring(): { rung: number; next: number } {
    const { services } = this;
    const now = services.clock.now();
    const graceEnd = now < this.#backAt ? now : this.#backAt + graceMs;
    const rings = [...services.tasks.repo.ringsDue(now)].flatMap((task) => {
      const at = this.ringTime(task);
      return at === undefined ? [] : { task, at };
    });
    const timely = rings.filter(({ at }) => at <= now);
    const forFirm = services.pcs.standsInForFirm();
    const due = timely.filter(({ task }) => services.pcs.seesTo(task.id) || (forFirm && assigneeOf(task) === humanId));
    const ready = due.filter(({ at }) => now >= graceEnd || at >= this.#backAt);
    const rung = services.db.tx(() => ready.flatMap(({ task, at }) => this.#stamp(task.id, at) ?? []));
    this.#tell(rung, now);

    const next = Math.min(
      services.tasks.repo.nextRingAfter(now) ?? now + dayMs,
      // One for today rings as its person's day starts.
      ...rings.flatMap(({ at }) => (at > now ? at : [])),
      ready.length < due.length ? graceEnd : now + dayMs,
      // The duty for the others can pass to this PC at any time.
      rung.length < ready.length || due.length < timely.length ? now + minuteMs : now + dayMs,
    );
    return { rung: rung.length, next };
  }

  /** Before the notice: a to-do rings later rather than twice. */
  #stamp(taskId: string, ringedAt: number): Task | undefined {
    const { tasks, log } = this.services;
    const stamp = () => tasks.emit(tasks.mutate(taskId, ({ ledger }) => setFields(ledger, { ringedAt })));
    return guarded(log, 'to-do ring not stamped – it rings at the next pass', stamp, { taskId });
  }

  #tell(rung: Task[], now: number): void {
    const items: DueItem[] = [];
    for (const task of rung) {
      const who = assigneeOf(task);
      const at = task.ledger.ringedAt ?? now;
      const late = isLate(at, now) ? `Was due ${timeOrDayTime(at, personZone(this.services), now)}` : '';
      const body = [late, cutText(task.notes, 160)].filter(Boolean).join(' · ');
      const about = { title: cutText(task.title, 80), body, taskId: task.id };
      if (task.widget?.type === 'timer') wakeOrNotify(this.services, who, { kind: 'todo', due: true, ...about });
      else items.push({ who, ...about });
    }
    for (const { who, notice } of this.#notices.notices(items, now)) wakeOrNotify(this.services, who, notice);
  }
}

interface DueItem {
  who: string;
  title: string;
  body: string;
  taskId: string;
}

/** Joins the to-dos that come due within a few seconds into one notice per person. Others stay beside it. */
class DueNotices {
  readonly #shown = new Map<string, { titles: string[]; until: number; tag: string }>();

  notices(items: readonly DueItem[], now: number): { who: string; notice: LastingNotice }[] {
    const lastOfEach = new Map(items.map((item) => [item.who, item]));
    return [...lastOfEach.values()].map(({ who, title, body, taskId }) => {
      const fresh = new Set(items.filter((item) => item.who === who).map((item) => item.title));
      const shown = this.#shown.get(who);
      const joins = shown && shown.until > now ? shown : { titles: [], tag: `due:${taskId}` };
      const stillOpen = joins.titles.filter((open) => !fresh.has(open));
      const titles = [...stillOpen, ...fresh];
      const { items: newest, rest } = listPortion(titles.toReversed(), maxTitles, (left) => `${left} more`);
      this.#shown.set(who, { titles, until: now + joinedMs, tag: joins.tag });
      const words =
        titles.length === 1
          ? { title: `Due: ${title}`, body, taskId }
          : { title: `${titles.length} to-dos due`, body: presentTexts([...newest, rest]).join(' · ') };
      return { who, notice: { ...dueNotice, tag: joins.tag, ...words } };
    });
  }
}
