import type { AgentBrowserState } from '../../../../common/records/live-view.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { handBackBrowser } from '../../live/remote/hand-back.ts';
import { isHeldHere, pageSeat } from '../../live/remote/page-seat.ts';
import type { browserStatus } from './agent-browser-texts.ts';

interface AgentBrowserBarProps {
  agentId: string;
  name: string;
  isElsewhere: boolean;
  state: AgentBrowserState | null;
  openAt: string | undefined;
  status: ReturnType<typeof browserStatus>;
  /** For fingers on a page that takes them. */
  touch?: { zoom: number; onZoom(zoom: number): void; onType(): void };
  onWindow(window: 'show' | 'hide'): void;
}

/** Who has the browser, and what the person can do about it. */
export function AgentBrowserBar({
  agentId,
  name,
  isElsewhere,
  state,
  openAt,
  status,
  touch,
  onWindow,
}: AgentBrowserBarProps) {
  const { text, tone, at } = status;
  if (!state?.open && !text && openAt === undefined) return null;
  return (
    <div class="steer">
      {openAt !== undefined && <OpenButton agentId={agentId} name={name} url={openAt} />}
      {state?.open && canCall('browser.takeover') && (
        <TakeoverButton agentId={agentId} name={name} taken={isHeldHere(state.takeover)} />
      )}
      {state?.open && !compactLayout.value && (
        <WindowButton name={name} shown={state.shown === true} here={!isElsewhere} onWindow={onWindow} />
      )}
      {touch && (
        <>
          <Button variant="ghost" title="Open the keyboard and type into the page" onClick={touch.onType}>
            Type
          </Button>
          <ZoomButton {...touch} />
        </>
      )}
      <small role="status" class={tone} title={at === undefined ? undefined : fullTime(at)}>
        {text}
      </small>
    </div>
  );
}

function OpenButton({ agentId, name, url }: { agentId: string; name: string; url: string }) {
  const [busy, run] = useBusyAction();
  return (
    <Button
      icon="app-window"
      busy={busy}
      title={`Open ${name}'s browser here – ${name} waits until you hand it back`}
      onClick={() =>
        run(
          () => rpc.call('browser.takeover', { agentId, on: true, url, seat: pageSeat }),
          'Could not open the browser',
        )
      }
    >
      Open browser
    </Button>
  );
}

export const takeOverFailure = 'Could not take the browser over';

export function takeOverBrowser(agentId: string): Promise<unknown> {
  return rpc.call('browser.takeover', { agentId, on: true, seat: pageSeat });
}

function TakeoverButton({ agentId, name, taken }: { agentId: string; name: string; taken: boolean }) {
  const [busy, run] = useBusyAction();
  return (
    <Button
      variant={taken ? 'primary' : 'secondary'}
      icon={taken ? 'check' : 'user'}
      busy={busy}
      title={
        taken
          ? `Give the browser back to ${name} and let it continue`
          : `Use ${name}'s browser yourself – ${name} waits meanwhile`
      }
      onClick={() =>
        taken
          ? run(() => handBackBrowser(agentId), 'Could not hand the browser back')
          : run(() => takeOverBrowser(agentId), takeOverFailure)
      }
    >
      <SteadyLabel labels={['Take over', 'Hand back']} second={taken} />
    </Button>
  );
}

interface WindowButtonProps {
  name: string;
  shown: boolean;
  here: boolean;
  onWindow(window: 'show' | 'hide'): void;
}

function WindowButton({ name, shown, here, onWindow }: WindowButtonProps) {
  const reachable = isPcWindow && here;
  const title = shown
    ? 'Put the window back off-screen'
    : `Bring the window of ${name}'s browser onto your screen to use it yourself`;
  return (
    <Button
      variant="ghost"
      icon="app-window"
      disabled={!reachable}
      title={reachable ? title : 'The window is on the PC the agent runs on'}
      onClick={() => onWindow(shown ? 'hide' : 'show')}
    >
      <SteadyLabel labels={['Show window', 'Hide window']} second={shown} />
    </Button>
  );
}

function ZoomButton({ zoom, onZoom }: { zoom: number; onZoom(zoom: number): void }) {
  const zoomed = zoom > 1;
  return (
    <Button
      variant="ghost"
      aria-pressed={zoomed}
      title={
        zoomed ? 'Fit the page into the view' : 'Show the page at twice the size – drag to move around, pinch to zoom'
      }
      onClick={() => onZoom(zoomed ? 1 : 2)}
    >
      <SteadyLabel labels={['Zoom', 'Fit']} second={zoomed} />
    </Button>
  );
}

/** As wide as the wider of the two, so that the button under a pointer stays in its place. */
function SteadyLabel({ labels, second }: { labels: [string, string]; second: boolean }) {
  return (
    <span class="steady-label">
      {labels.map((label, index) => (
        <span key={label} data-hidden={(index === 1) !== second || undefined}>
          {label}
        </span>
      ))}
    </span>
  );
}
