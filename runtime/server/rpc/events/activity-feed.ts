import type { LiveActivity } from '../../../../common/records/activity.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { openWorkList } from '../../../rpc/agents/open-work-list.ts';
import type { Services } from '../../../services.ts';
import { activityWithChats, workEverywhere } from '../../../turns/agent-activity.ts';

const refreshMs = 300;
/** Turns that start or end together are told of together. */
const gapMs = 100;
const refreshFailed = 'rpc open-work refresh failed';

interface Activity {
  active: unknown[];
  open: unknown[];
}

/** The data of `agent.activity` as clients get it: who works now, and who still has work open. */
export class ActivityFeed {
  #lastOpen = '[]';
  #timer?: NodeJS.Timeout;
  #gap?: NodeJS.Timeout;
  /** The turns that run now, to be told of when the gap is over. */
  #waiting?: LiveActivity[];

  /** `onlyOpen`: the same turns run as before. */
  constructor(
    private readonly services: Services,
    private readonly onChange: (activity: Activity, onlyOpen: boolean) => void,
  ) {}

  show(active: LiveActivity[]): void {
    if (this.#gap) {
      this.#waiting = active;
      return;
    }
    this.#gap = setTimeout(() => this.#endGap(), gapMs).unref();
    const open = openWorkList(this.services);
    this.#lastOpen = JSON.stringify(open);
    this.onChange({ active: activityWithChats(this.services.bus, active), open }, false);
  }

  whenWorkIsOpen(): Activity | undefined {
    return guarded(this.services.log, refreshFailed, () => {
      const open = openWorkList(this.services);
      if (open.length === 0) return undefined;
      // This client now holds a list that the others may not; whatever the next refresh finds goes out.
      if (JSON.stringify(open) !== this.#lastOpen) this.#lastOpen = '';
      return this.#withLiveTurns(open);
    });
  }

  refreshSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      guarded(this.services.log, refreshFailed, () => this.#refresh());
    }, refreshMs).unref();
  }

  /** Nobody listens any more; the next client starts from an empty list. */
  stop(): void {
    this.#lastOpen = '[]';
    clearTimeout(this.#timer);
    clearTimeout(this.#gap);
    this.#timer = this.#gap = this.#waiting = undefined;
  }

  #endGap(): void {
    const waiting = this.#waiting;
    this.#gap = this.#waiting = undefined;
    if (waiting) guarded(this.services.log, refreshFailed, () => this.show(waiting));
  }

  #refresh(): void {
    const open = openWorkList(this.services);
    const text = JSON.stringify(open);
    if (text === this.#lastOpen) return;
    this.#lastOpen = text;
    this.onChange(this.#withLiveTurns(open), true);
  }

  #withLiveTurns(open: unknown[]): Activity {
    return { active: workEverywhere(this.services), open };
  }
}
