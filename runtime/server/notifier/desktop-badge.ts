import { isDeepStrictEqual } from 'node:util';
import { chatKind } from '../../../common/chats/chat-kind.ts';
import { isMuted } from '../../../common/chats/chat-level.ts';
import { ownInChat } from '../../../common/chats/own-in-chat.ts';
import type { Badge } from '../../../common/desktop/host-adapter.ts';
import { attentionOf, momentAt, nextAttentionAt } from '../../../common/tasks/attention.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { timeOrDayTime } from '../../../common/time/format-time.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { unreadChats } from '../../org/chats/stores/unread-rooms.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { isClosedHere } from '../../sync/members/companys-part.ts';
import { DueTimer } from '../../tasks/due-timer.ts';

/** Shows on the desktop's icon how many chats and questions wait for the person, and beside "Quit" what rings next. */
export class DesktopBadge {
  #shown: Badge = { count: 0 };
  #timer?: unknown;
  /** What was put off counts again without an event. */
  readonly #next: DueTimer;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#next = new DueTimer(
      timers,
      () => services.clock.now(),
      () => this.#countSoon(),
    );
  }

  start(): () => void {
    const { bus, host } = this.services;
    if (!host.setBadge) return () => {};
    const ofRecords = [
      'conversation.upserted',
      'conversation.removed',
      'task.upserted',
      'task.removed',
      'settings.updated',
    ] as const;
    const stops = ([...ofRecords, 'work.state'] as const).map((event) => bus.on(event, () => this.#countSoon()));
    this.#countSoon();
    return () => {
      for (const stop of stops) stop();
      this.timers.clear(this.#timer);
      this.#next.stop();
    };
  }

  /** A turn changes its chat many times a second. */
  #countSoon(): void {
    this.#timer ??= this.timers.set(() => {
      this.#timer = undefined;
      const { log, host } = this.services;
      const badge = guarded(log, 'what waits for the person not counted', () => this.#badge()) ?? this.#shown;
      if (isDeepStrictEqual(badge, this.#shown)) return;
      this.#shown = badge;
      void guardedAsync(log, 'badge not set', async () => host.setBadge?.(badge));
    }, secondMs);
  }

  #badge(): Badge {
    const { clock, ownership, pcs, settings } = this.services;
    const next = ownership.due.nextRing(pcs.person());
    if (!next) return { count: this.#count() };
    const when = timeOrDayTime(next.at, personZone(this.services), clock.now());
    const rings = settings.get().devices.wakeHelper === false ? 'won’t ring' : 'still rings';
    return { count: this.#count(), atQuit: `“${cutText(next.task.title, 40)}” ${rings} ${when}` };
  }

  /** A question asked in an unread chat counts with that chat. */
  #count(): number {
    const { chats, clock, db, tasks, pcs } = this.services;
    const person = pcs.person();
    const unread = unreadChats(db, person).filter((id) => {
      const chat = chats.get(id);
      if (!chat || isMuted(ownInChat(chat.settings, person))) return false;
      return chatKind({ ...chat, members: chats.members(id) }) === 'main';
    });
    const moment = momentAt(clock.now(), personZone(this.services));
    const asked = tasks.repo.questionsFor(person);
    this.#next.arm(nextAttentionAt(asked, moment, person));
    const questions = asked.filter((task) => {
      const isInUnread = task.conversationId !== undefined && unread.includes(task.conversationId);
      return attentionOf(task, moment, person) === 'needs' && !isInUnread && !isClosedHere(this.services, task.id);
    });
    return unread.length + questions.length;
  }
}
