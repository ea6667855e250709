import { guarded } from '../../../../machine/log/log.ts';
import { openWorkList } from '../../../rpc/agents/open-work-list.ts';
import type { Services } from '../../../services.ts';
import { activityWithChats } from '../../../turns/agent-activity.ts';

const refreshMs = 300;
const refreshFailed = 'rpc open-work refresh failed';

interface Activity {
  active: unknown[];
  open: unknown[];
}

/** The data of `agent.activity` as clients get it: who works now, and who still has work open. */
export class ActivityFeed {
  #lastOpen = '[]';
  #timer?: NodeJS.Timeout;

  constructor(
    private readonly services: Services,
    private readonly onChange: (activity: Activity) => void,
  ) {}

  withOpenWork(entries: unknown): Activity {
    const open = openWorkList(this.services);
    this.#lastOpen = JSON.stringify(open);
    return { active: activityWithChats(this.services.bus, Array.isArray(entries) ? entries : []), open };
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
    this.#timer = undefined;
  }

  #refresh(): void {
    const open = openWorkList(this.services);
    const text = JSON.stringify(open);
    if (text === this.#lastOpen) return;
    this.#lastOpen = text;
    this.onChange(this.#withLiveTurns(open));
  }

  #withLiveTurns(open: unknown[]): Activity {
    return { active: activityWithChats(this.services.bus, this.services.turns.activity()), open };
  }
}
