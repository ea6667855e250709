import type { Timers } from '../../common/time/timers.ts';
import { BubbleRequests } from './bubble-requests.ts';
import { Bubble, type BubblePlace, type Shot } from './model/bubble.ts';
import type { BubbleWork } from './model/bubble-work.ts';

const area = { x: 0, y: 0, width: 1280, height: 800 };

interface ServedParts {
  work: BubbleWork;
  shot(): Promise<Shot>;
  /** Of its page. */
  script?: string;
  timers?: Timers;
  kept?: BubblePlace;
}

/** The bubble as its page reaches it, on a screen that shows nothing. */
export function servedBubble({ work, shot, script = '', timers, kept }: ServedParts) {
  const requests = new BubbleRequests(
    () => script,
    () => bar,
  );
  const bar: Bubble = new Bubble({
    company: () => 'Studio',
    frame: {
      bounds: area,
      setBounds() {},
      workArea: () => area,
      cursor: async () => ({ x: 0, y: 0 }),
      show() {},
      hide() {},
      redraw() {},
      menu() {},
    },
    work,
    shot,
    timers,
    kept,
    primaryArea: area,
    recording: (take) => requests.recording(take),
    appInFront: false,
    isRecording: () => requests.isRecording,
    keep() {},
    open() {},
    endCall() {},
    shownChanged() {},
    log() {},
  });
  return { bar, requests };
}
