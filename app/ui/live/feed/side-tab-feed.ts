import { clamp } from '../../../../common/clamp.ts';
import type { SideTabState } from '../../../../common/records/live-view.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { LiveViewFeed } from './live-view-feed.ts';

const retryMs = 5000;
const keptFrames = 6;

interface ViewSize {
  width: number;
  height: number;
}

/** How large each tab is shown here, by its key. The PC lays the page out for that size. */
export const sideViewSizes = new Map<string, ViewSize>();

/** Within what a PC draws. */
export function viewSize({ width, height }: ViewSize): ViewSize {
  const side = (length: number) => clamp(Math.round(length), 200, 4096);
  return { width: side(width), height: side(height) };
}

/** The websites in the side panes of PCs, by `sideTabKey`. */
export const sideTabFeed = new LiveViewFeed<SideTabState>({
  pull: (key, after) => {
    const view = sideViewSizes.get(key);
    return rpc.call('side.pull', { ...parseSideTabKey(key), after, maxBytes: mebibyte, waitMs: 5000, view });
  },
  pullPart: (key, at, index) => rpc.call('side.pullPart', { ...parseSideTabKey(key), at, index }),
  onOpen: (listener) => rpc.onOpen(listener),
  retryMs,
  keep: keptFrames,
});

/** Without a device, the tab is on the PC whose runtime this page talks to. */
export function sideTabKey(device: string | undefined, tab: string): string {
  return `${device ?? ''}|${tab}`;
}

export function parseSideTabKey(key: string): { device?: string; tab: string } {
  const end = key.indexOf('|');
  const tab = key.slice(end + 1);
  return end > 0 ? { device: key.slice(0, end), tab } : { tab };
}

/** For a tab that was closed. */
export function forgetRemoteTab(device: string | undefined, tab: string): void {
  const key = sideTabKey(device, tab);
  sideTabFeed.drop(key);
  sideViewSizes.delete(key);
}
