import { useEffect } from 'preact/hooks';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import type { PhoneView } from '../views/view.ts';
import { PullToRefresh } from './pull-to-refresh.tsx';
import { swipeToReply } from './swipe-to-reply.ts';

interface ScreenGesturesProps {
  screen: { current: HTMLElement | null };
  view: PhoneView;
  pulls: boolean;
}

export function ScreenGestures({ screen, view, pulls }: ScreenGesturesProps) {
  const latestView = useLatest(view);
  useEffect(() => (screen.current ? swipeToReply(screen.current, () => latestView.current) : undefined), []);
  return pulls ? <PullToRefresh screen={screen} /> : null;
}
