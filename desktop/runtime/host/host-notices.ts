import { attempt } from '../../../common/attempt.ts';
import { eachField } from '../../../common/columns.ts';
import { isId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { NoticePlace } from '../../../common/notices.ts';
import { isStamp } from '../../../common/stamps.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { DesktopServices } from '../../platform/services.ts';

export interface NoticeWindow {
  /** The person sees what it shows. */
  isPersonHere(): boolean;
  show(): void;
  navigate(target: NoticePlace): void;
}

interface NoticeParts {
  services: Pick<DesktopServices, 'notices' | 'beep'>;
  window: NoticeWindow;
  /** Each company of a PC tells of its own, and an agent of the same name may be in all of them. */
  company?(): string | undefined;
  clock?: Clock;
  timers?: Timers;
}

const soundPauseMs = 3_000;
const clickWithinMs = 9 * minuteMs;
const maxShown = 20;
/** Of its name, so that the notice's own title is seen. */
const maxCompany = 30;

/** The system's notices for the person, who hears only a sound while looking at the app. */
export class HostNotices {
  #shown: { tag?: string; close(): void }[] = [];
  #soundAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly parts: NoticeParts) {}

  /** Resolves when the notice is clicked or gone. */
  async show(
    notice: { title: string; body: string; silent: boolean },
    tag: string | undefined,
    about: JsonObject,
  ): Promise<{ clicked: boolean }> {
    const { services, window, company, timers = unrefTimers } = this.parts;
    const isHere = window.isPersonHere();
    // The page has a chime of its own for what is due.
    if (isHere && about.due === true) return { clicked: false };
    const sounds = !notice.silent && this.#takeSound();
    if (isHere) {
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
        const title = [cutText(company?.() ?? '', maxCompany), notice.title].filter(Boolean).join(' · ');
        const shown = notices.show({ ...notice, title, silent: !sounds }, done);
        this.#remember({ tag, close: () => shown.close() });
      } catch {
        done(false);
      }
    });
    if (clicked) {
      window.show();
      const place = placeOf(about);
      if (place) window.navigate(place);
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

function placeOf({ conversationId, taskId, route }: JsonObject): NoticePlace | undefined {
  const idOf = (value: unknown, prefix: string) =>
    typeof value === 'string' && (isId(value, prefix) || isStamp(value)) ? value : undefined;
  const place = eachField<NoticePlace>({
    conversationId: idOf(conversationId, 'ch'),
    taskId: idOf(taskId, 'task'),
    route: typeof route === 'string' && route.startsWith('#/') ? firstChars(route, 200) : undefined,
  });
  return Object.keys(place).length > 0 ? place : undefined;
}
