import type { Notices } from '../platform/services.ts';
import type { StartNoticeKind } from './launch/decide-launch.ts';

const texts: Record<StartNoticeKind, { title: string; body: string }> = {
  restarted: {
    title: 'Tamsel started again',
    body: 'It had ended unexpectedly. Work that you have not stopped goes on.',
  },
  capped: {
    title: 'Tamsel stays closed',
    body: 'It ended unexpectedly several times in a row. Open it yourself when you want to try again.',
  },
};

/** Why the app is there, or is not, although nobody opened or closed it. */
export function showStartNotice(notices: Notices | undefined, kind: StartNoticeKind, onClick = () => {}): void {
  notices?.show({ ...texts[kind], silent: true }, (clicked) => clicked && onClick());
}
