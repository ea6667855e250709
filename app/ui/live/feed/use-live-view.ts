import { useLayoutEffect, useState } from 'preact/hooks';
import type { LiveFrame } from '../../../../common/records/live-view.ts';
import { pageVisible } from '../../foundation/layout.ts';
import type { LiveView, LiveViewFeed } from './live-view-feed.ts';

/** Watches while the page is visible. `source` is whatever else decides how the view is fetched. */
export function useLiveView<State extends { at: number }, Frame extends LiveFrame>(
  feed: LiveViewFeed<State, Frame>,
  key: string,
  source?: unknown,
): LiveView<State, Frame> {
  const [shown, setShown] = useState<{ key: string; view: LiveView<State, Frame> }>();
  const isVisible = pageVisible.value;
  useLayoutEffect(
    () => (isVisible ? feed.subscribe(key, (view) => setShown({ key, view })) : undefined),
    [feed, key, isVisible, source],
  );
  if (shown?.key === key) return shown.view;
  return feed.last(key) ?? { state: null, frame: null, error: null };
}
