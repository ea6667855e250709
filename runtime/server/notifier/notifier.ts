import { type OwnInChat, ownInChat } from '../../../common/chats/own-in-chat.ts';
import { dropUndefined, type EachField } from '../../../common/columns.ts';
import type { HostNotice } from '../../../common/desktop/host-adapter.ts';
import { noticeKinds, pushAllowed, toastAllowed } from '../../../common/notice-kinds.ts';
import {
  type Hearer,
  type LastingNotice,
  type Notice,
  type NoticePlace,
  noticeElsewhere,
  type SentNotice,
} from '../../../common/notices.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { inTimeWindow } from '../../../common/time/time-window.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { hasReadAll } from '../../org/chats/stores/unread-rooms.ts';
import type { Services } from '../../services.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
import { hasToldNotices } from '../../sync/members/members-notices.ts';
import { callingDeviceId, callingPersonId } from '../../visibility/caller.ts';
import { holdsCompany } from '../../visibility/partner.ts';

const mostAtOnce = 5;
const windowMs = 5 * minuteMs;

type NoticeChannel = (notice: SentNotice) => unknown;

const repeatMs = 3_000;
const readAtOnceMs = 5_000;
const maxRememberedPushes = 200;

/** The one way to tell a person something outside the chat they are looking at: as a toast in the app, and beyond it. */
export class Notifier {
  readonly #channels = new Set<NoticeChannel>();
  readonly #otherPcs = new Set<(notice: Notice) => void>();
  readonly #pushedAt = new Map<string, number>();
  /** Each tells of a line that may be read at once, unless it was. */
  readonly #waiting = new Set<() => void>();
  readonly #colleagues: ColleaguesNotices;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#colleagues = new ColleaguesNotices(services, timers, (hearer, notice) => this.#tell(hearer, notice));
  }

  /** Once what it tells of is stored, and never when that is undone. Never fails for a failing receiver. */
  notify(hearer: Hearer, notice: LastingNotice): void {
    this.services.db.afterCommit(() => this.#tell(hearer, notice));
  }

  #tell(hearer: Hearer, notice: Notice): void {
    const own = this.services.pcs.person();
    const personId = hearer === 'this PC' ? own : hearer.person;
    if (personId !== own) {
      // A colleague with a phone alone has no such settings.
      const leads = holdsCompany(this.services, personId);
      const hasSettings = leads || hasToldNotices(this.services, personId);
      const isPushed = !hasSettings || notice.unlisted === true || this.#isPushed(notice, personId);
      if (leads && !isPushed) return;
      const silent = hasSettings && this.#isSilent(notice, personId);
      // A member's own PC hears of everything, and decides by itself.
      const told = { ...notice, personId, ...(silent && { silent }), ...(!isPushed && { notOnPhones: true as const }) };
      this.services.bus.emit('person.notice', told);
      return;
    }
    const pushed = this.#announce(notice, () => this.#colleagues.holds(hearer, notice));
    if (pushed === 'held') return;
    // No list shows what is unlisted, so whoever sits elsewhere would never learn of it.
    if (hearer !== 'this PC' && (pushed || notice.unlisted)) for (const tell of this.#otherPcs) tell(notice);
    if (!pushed) return;
    this.#showHere(pushed);
    // Whoever has the chat before them reads a line at once, and no other device of theirs needs to ring for it.
    const { conversationId, taskId, kind } = pushed;
    if (conversationId && !taskId && noticeKinds[kind].isLine) this.#tellUnlessRead(pushed, conversationId);
    else this.#tellBeyond(pushed);
  }

  /** With the app, what it has yet to tell would be lost. */
  stop(): void {
    this.#colleagues.stop();
    for (const tell of this.#waiting) tell();
  }

  /** What another PC has told its own person there, and their phones. */
  showHere(notice: Notice): void {
    const pushed = this.#announce(notice, () => false);
    if (pushed && pushed !== 'held') this.#showHere(pushed);
  }

  addChannel(channel: NoticeChannel): () => void {
    this.#channels.add(channel);
    return () => void this.#channels.delete(channel);
  }

  /** For the person's other PCs, which decide by themselves what goes beyond the app there. */
  addOtherPcs(tell: (notice: Notice) => void): () => void {
    this.#otherPcs.add(tell);
    return () => void this.#otherPcs.delete(tell);
  }

  /** In the open app; gives what goes beyond it. */
  #announce(given: Notice, holds: () => boolean): SentNotice | 'held' | undefined {
    const { bus } = this.services;
    const notice = { ...given, title: cutText(given.title, 120), body: cutText(given.body, 400) };
    const chat = this.#inChat(notice.conversationId);
    const toast = toastAllowed(chat, notice.kind);
    const isPushed = this.#isPushed(notice);
    const isHeld = (toast || isPushed || notice.unlisted === true) && holds();
    const silent = this.#isSilent(notice);
    bus.emit('notify', { ...notice, toast: toast && !isHeld, ...(silent && { silent }) });
    if (isHeld) return 'held';
    if (!isPushed) return undefined;
    const key = keyOf(notice);
    if (key && !notice.tag && !this.#claimPush(`${notice.kind}:${key}`)) return undefined;
    return { ...notice, id: crypto.randomUUID(), silent };
  }

  /** For all that sounds: the system's notice, phones, and the page's own chime. */
  #isSilent({ conversationId }: Notice, personId = this.services.pcs.person()): boolean {
    const { notifications } = settingsOf(this.services, personId);
    return !notifications.sound || this.#inChat(conversationId, personId)?.sound === false;
  }

  #isPushed({ kind, conversationId }: Notice, personId = this.services.pcs.person()): boolean {
    const { clock } = this.services;
    const { notifications, profile } = settingsOf(this.services, personId);
    const { quietHours } = notifications;
    const isQuiet = quietHours !== undefined && inTimeWindow(clock.now(), profile.timezone, quietHours);
    return pushAllowed(this.#inChat(conversationId, personId), kind, { ...notifications, isQuiet });
  }

  /** What the person has set there for themselves. */
  #inChat(conversationId: string | undefined, personId = this.services.pcs.person()): OwnInChat | undefined {
    if (!conversationId) return undefined;
    const { log, chats } = this.services;
    const look = () => ownInChat(chats.get(conversationId)?.settings ?? {}, personId);
    return guarded(log, 'chat settings lookup failed', look, { conversationId });
  }

  /** False for a repeat of what was pushed a moment ago. */
  #claimPush(key: string): boolean {
    const now = this.services.clock.now();
    const isRecent = (at: number | undefined) => at !== undefined && Math.abs(now - at) < repeatMs;
    if (isRecent(this.#pushedAt.get(key))) return false;
    this.#pushedAt.set(key, now);
    if (this.#pushedAt.size > maxRememberedPushes) {
      for (const [old, at] of this.#pushedAt) if (!isRecent(at)) this.#pushedAt.delete(old);
    }
    return true;
  }

  #tellUnlessRead(notice: SentNotice, conversationId: string): void {
    const { log, db, pcs } = this.services;
    const isRead = () => hasReadAll(db, conversationId, pcs.person());
    const tell = () => {
      if (!this.#waiting.delete(tell)) return;
      if (!guarded(log, 'how far a chat was read is unknown', isRead, { conversationId })) this.#tellBeyond(notice);
    };
    this.#waiting.add(tell);
    this.timers.set(tell, readAtOnceMs);
  }

  #showHere(notice: SentNotice): void {
    const { host, log } = this.services;
    const { title, body, silent, conversationId, taskId, route, due } = notice;
    const place = { conversationId, taskId, route } satisfies EachField<NoticePlace>;
    const shown: HostNotice = dropUndefined({ title, body, silent, tag: keyOf(notice), due, ...place });
    void guardedAsync(log, 'notification failed', () => host.notify(shown));
  }

  #tellBeyond(sent: SentNotice): void {
    const { devices, log, pcs } = this.services;
    const notice = noticeElsewhere(sent, pcs.nameOf());
    for (const channel of [...this.#channels, (each: SentNotice) => devices.relayNotice(each)]) {
      void guardedAsync(log, 'notification channel failed', () => channel(notice));
    }
  }
}

function keyOf({ tag, taskId, conversationId }: Notice): string | undefined {
  return tag ?? taskId ?? conversationId;
}

interface Told {
  since: number;
  count: number;
  /** Of those that wait. */
  first?: { hearer: Hearer; notice: Notice };
  held: number;
}

/** What one colleague's devices cause rings a few times within minutes, and then once for all the rest. */
class ColleaguesNotices {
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
