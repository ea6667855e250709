import type { LiveInput } from '../../../common/browser/live-input.ts';
import type { HeldView, PulledView, SideTabState } from '../../../common/records/live-view.ts';

export interface SidePull {
  tab: string;
  after?: HeldView;
  maxBytes?: number;
  waitMs?: number;
  view?: { width: number; height: number };
}

export type SideNavigation =
  { url: string } | { action: 'back' | 'forward' | 'reload' } | { dialog: 'accept' | 'dismiss' };

/** The websites in the window of this PC, as people elsewhere watch and use them. */
export interface SideView {
  pull(
    pace: { caller: string; gapMs: number },
    request: SidePull,
    signal: AbortSignal,
  ): Promise<PulledView<SideTabState>>;
  part(caller: string, tab: string, at: number, index: number): { data: string };
  input(tab: string, input: LiveInput): Promise<void>;
  nav(tab: string, to: SideNavigation): Promise<void>;
}
