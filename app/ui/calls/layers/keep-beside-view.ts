import { together } from '../../controls/listen.ts';

const panelPx = 372;
/** A narrower view lies under the panel instead. */
const leastViewPx = 480;

/**
 * Keeps what is shown of a call at the top right of the main view, under its notices, so that the side pane stays free,
 * and moves the view over for an open panel.
 */
export function keepBesideView(bar: HTMLElement, hasPanel: boolean): () => void {
  const view = document.getElementById('main');
  if (!view) return () => {};
  const notices = view.querySelector('.status-place');
  const root = document.documentElement.style;
  const place = () => {
    const { right, width } = view.getBoundingClientRect();
    bar.style.right = `${innerWidth - right + 12}px`;
    if (notices) bar.style.setProperty('--top', `${notices.getBoundingClientRect().bottom}px`);
    const makesRoom = hasPanel && width - panelPx >= leastViewPx;
    if (makesRoom) root.setProperty('--call-room', `${panelPx}px`);
    else root.removeProperty('--call-room');
  };
  place();
  const observer = new ResizeObserver(place);
  observer.observe(view);
  if (notices) observer.observe(notices);
  return together(
    () => observer.disconnect(),
    () => void root.removeProperty('--call-room'),
  );
}
