import { attempt } from '../../../common/attempt.ts';
import { isId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { isStamp } from '../../../common/stamps.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { DesktopServices } from '../../platform/services.ts';

/** What a click on a notice opens. */
export interface NoticeTarget {
  conversationId?: string;
  taskId?: string;
}

export interface NoticeWindow {
  /** The person sees what it shows. */
  isPersonHere(): boolean;
  show(): void;
  navigate(target: NoticeTarget): void;
}

interface NoticeParts {
  services: Pick<DesktopServices, 'notices' | 'beep'>;
  window: NoticeWindow;
  clock?: Clock;
  timers?: Timers;
}

const soundPauseMs = 3_000;
const clickWithinMs = 9 * minuteMs;
const maxShown = 20;

/** The system's notices for the person, who hears only a beep while looking at the app. */
export class HostNotices {
  #shown: { tag?: string; close(): void }[] = [];
  #soundAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly parts: NoticeParts) {}

  /** Resolves when the notice is clicked or gone. */
  async show(
    notice: { title: string; body: string; silent: boolean },
    tag: string | undefined,
    ids: JsonObject,
  ): Promise<{ clicked: boolean }> {
    const { services, window, timers = unrefTimers } = this.parts;
    const sounds = !notice.silent && this.#takeSound();
    if (window.isPersonHere()) {
      if (sounds) services.beep();
      return { clicked: false };
    }
    const { notices } = services;
    if (!notices) return { clicked: false };
    const clicked = await new Promise<boolean>((resolve) => {
      const timer = timers.set(() => resolve(false), clickWithinMs);
      const done = (byClick: boolean) => {
        timers.clear(timer);
        resolve(byClick);
      };
      try {
        const shown = notices.show({ ...notice, silent: !sounds }, done);
        this.#remember({ tag, close: () => shown.close() });
      } catch {
        done(false);
      }
    });
    if (clicked) {
      window.show();
      const target = noticeTarget(ids, tag);
      if (target) window.navigate(target);
    }
    return { clicked };
  }

  #takeSound(): boolean {
    const now = (this.parts.clock ?? systemClock).now();
    if (Math.abs(now - this.#soundAt) < soundPauseMs) return false;
    this.#soundAt = now;
    return true;
  }

  /** The newest of a tag replaces the others. */
  #remember(notice: { tag?: string; close(): void }): void {
    const isReplaced = ({ tag }: { tag?: string }) => tag !== undefined && tag === notice.tag;
    for (const old of this.#shown.filter(isReplaced)) attempt(() => old.close());
    this.#shown = [...this.#shown.filter((old) => !isReplaced(old)), notice].slice(-maxShown);
  }
}

function noticeTarget(ids: JsonObject, tag: string | undefined): NoticeTarget | undefined {
  const idOf = (value: unknown, prefix: string) =>
    typeof value === 'string' && (isId(value, prefix) || isStamp(value)) ? value : undefined;
  const conversationId = idOf(ids.conversationId, 'ch');
  const taskId = idOf(ids.taskId, 'task');
  if (conversationId || taskId) return { ...(conversationId && { conversationId }), ...(taskId && { taskId }) };
  if (isId(tag, 'task')) return { taskId: tag };
  const chat = idOf(tag, 'ch');
  return chat ? { conversationId: chat } : undefined;
}
