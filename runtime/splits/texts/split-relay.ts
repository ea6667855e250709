import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { LiveActivity } from '../../../common/records/activity.ts';
import type { RunItem } from '../../../common/records/run.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { updateNote } from '../../turns/journal/run-service.ts';
import { lineText, type PartLine, partLine, pickLines } from './part-words.ts';

const firstDelayMs = 10 * secondMs;
const linesChars = 1600;
/** More than can be at work; what is over falls out. */
const maxGroups = 1000;

const opening =
  'My other parts said meanwhile (their own words, no answer needed; agents.split_tell {to: n} writes to one):';

interface GroupLines {
  waiting: PartLine[];
  timer?: unknown;
  sentAt?: number;
}

/** Passes what one part says on to the parts of its group that run beside it, a few lines at a time. */
export class SplitRelay {
  readonly #groups = new Map<string, GroupLines>();

  constructor(
    private readonly services: Pick<Services, 'turns' | 'clock' | 'log'>,
    private readonly timers: Timers = unrefTimers,
  ) {}

  onItem(item: RunItem): void {
    if (item.kind !== 'note' || item.name !== updateNote) return;
    const part = this.#activity().find(({ runId }) => runId === item.runId)?.split;
    const line = part && partLine(part, item);
    if (!line) return;
    const group = this.#groups.get(part.groupId) ?? { waiting: [] };
    this.#groups.set(part.groupId, group);
    keepNewest(this.#groups, maxGroups);
    group.waiting.push(line);
    if (group.timer) return;
    const spacing = Math.max(60 * secondMs, 5 * secondMs * part.of);
    const delay = group.sentAt === undefined ? 0 : group.sentAt + spacing - this.services.clock.now();
    group.timer = this.timers.set(() => void this.flush(part.groupId), Math.max(firstDelayMs, delay));
  }

  async flush(groupId: string): Promise<void> {
    const group = this.#groups.get(groupId);
    if (!group) return;
    const lines = group.waiting;
    [group.waiting, group.timer] = [[], undefined];
    const running = this.#activity().filter(({ split }) => split?.groupId === groupId);
    if (running.length === 0) {
      this.#groups.delete(groupId);
      return;
    }
    group.sentAt = this.services.clock.now();
    for (const turn of running) await this.#tell(turn, lines);
  }

  dispose(): void {
    for (const { timer } of this.#groups.values()) this.timers.clear(timer);
    this.#groups.clear();
  }

  async #tell({ agentId, runId, split }: LiveActivity, lines: readonly PartLine[]): Promise<void> {
    const others = lines.filter(({ splitId }) => splitId !== split?.id);
    const { shown } = pickLines(others, linesChars, 1);
    if (shown.length === 0) return;
    const more = new Set(others.map(({ splitId }) => splitId)).size - shown.length;
    const text = [opening, ...shown.map(lineText), ...(more > 0 ? [`+ ${more} more of my parts said something.`] : [])];
    try {
      await this.services.turns.tell(agentId, runId, text.join('\n'));
    } catch (error) {
      this.services.log.debug("a part's lines did not reach another part", { runId, error: errorText(error) });
    }
  }

  #activity(): LiveActivity[] {
    return attempt(() => this.services.turns.activity()) ?? [];
  }
}
