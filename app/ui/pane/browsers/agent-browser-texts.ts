import type { AgentBrowserState, BrowserHolder, LiveFrame } from '../../../../common/records/live-view.ts';
import { shortTime } from '../../controls/time-texts.ts';
import { isHeldHere } from '../../live/remote/page-seat.ts';

interface ShownBrowser {
  /** The agent's. */
  name: string;
  state: AgentBrowserState | null;
  frame: LiveFrame | null;
  error: string | undefined;
  /** The person's clicks and keys reach the page. */
  takesInput: boolean;
  touch: boolean;
  visible: boolean;
}

/** What stands beside the buttons; with `at`, the text ends with that time. */
export function browserStatus(shown: ShownBrowser): { text: string; tone?: 'error' | 'live'; at?: number } {
  const { state, frame, error, visible } = shown;
  if (error) return { text: error, tone: 'error' };
  if (state?.takeover) {
    const { by, waiting } = state.takeover;
    return { text: isHeldHere(state.takeover) ? takeoverText(shown, waiting) : holderText(shown.name, by) };
  }
  if (!frame) return { text: '' };
  return {
    text: `${visible ? 'Live' : 'Paused'} · ${shortTime(frame.at)}`,
    at: frame.at,
    ...(visible && { tone: 'live' }),
  };
}

function holderText(agent: string, { name = 'Somebody', device }: Partial<BrowserHolder> = {}): string {
  return `${name} is using ${agent}'s browser${device ? ` on ${device}` : ''}. ${agent} waits until they hand it back.`;
}

function takeoverText({ name, frame, takesInput, touch }: ShownBrowser, waiting: boolean): string {
  const using = `You are using ${name}'s browser`;
  const usable = takesInput && frame !== null;
  if (usable && touch) return `${using}: tap to click, drag to scroll. ${name} waits until you hand it back.`;
  const how = usable ? ': clicks and keys go to the page (Esc returns the keyboard to the app)' : '';
  const agent = waiting ? 'is waiting for you to hand it back.' : 'does not use it until you hand it back.';
  return `${using}${how}. ${name} ${agent}`;
}
