import type { NoticeKind, UrgentKind } from './notice-kinds.ts';
import type { RingAlert } from './records/call.ts';
import { seenFromElsewhere } from './text/seen-from-elsewhere.ts';

/**
 * Who hears of something: a person, at each of their PCs and on their phones. What is about this PC alone, such as a file that
 * stays on it, is for whoever sits at it.
 */
export type Hearer = { person: string } | 'this PC';

/** What a notice is about, and so what a press on it opens. */
export interface NoticePlace {
  conversationId?: string;
  taskId?: string;
  /** The page to open, such as "#/tasks". */
  route?: string;
}

/** Something a person is told outside the chat they are looking at. */
export interface Notice extends NoticePlace {
  kind: NoticeKind;
  title: string;
  body: string;
  /** Notices with the same tag replace each other where they are shown. */
  tag?: string;
  closeAfterMs?: number;
  /** The page's lists do not show it, so it is told before them, too. */
  unlisted?: true;
  /** A time has come. Lists and chats show the to-do as before, so it is told over them, too. */
  due?: true;
  /** The chat whose turn gave the person this to-do: the agent tells of it there. */
  toldIn?: string;
}

/**
 * Whoever has turned a kind off, or sleeps, never hears of it. So what it tells stands in a place that they open sooner or
 * later, too, unless it always comes through.
 */
export type LastingNotice = Notice &
  ({ kind: UrgentKind } | { [Place in keyof NoticePlace]-?: Record<Place, string> }[keyof NoticePlace]);

/** Rings that were over before this PC heard of them. */
export const missedCallsTag = 'missed-calls';

/** A device that asks to join. Its notice goes with the question. */
export const joinTag = (requestId: string) => `join:${requestId}`;

/** A notice that went beyond the open app. */
export interface SentNotice extends Notice {
  id: string;
  /** As the settings on this PC have it: each other one decides anew. What the notice itself asks for is a field of `Notice`. */
  silent: boolean;
}

/** As a phone or a browser elsewhere shows it. What a notice says of a chat or task are somebody's own words. */
export function noticeElsewhere<N extends Notice>(notice: N, pcName: string | undefined): N {
  const { title, body, conversationId, taskId } = notice;
  if (conversationId || taskId) return notice;
  return { ...notice, title: seenFromElsewhere(title, pcName), body: seenFromElsewhere(body, pcName) };
}

/** An agent rings the person, or has stopped: then `until` is 0. It is shown as a call, never as a notice. */
export interface RingNotice {
  kind: 'call';
  title: string;
  body: string;
  conversationId: string;
  toast: false;
  call: {
    id: string;
    until: number;
    alert?: RingAlert;
    devices?: { device: string; name: string; alert: RingAlert }[];
    /** Agents that ring along. */
    with?: string[];
  };
}
