import './live-browser.css';
import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { LiveInput } from '../../../../common/browser/live-input.ts';
import { errorText } from '../../../../common/errors.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { AgentBrowserState, BrowserHolder, BrowserTab, LiveFrame } from '../../../../common/records/live-view.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { hostOf } from '../../../../common/web-address.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { Centered } from '../../controls/empty-state.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { fullTime, shortTime } from '../../controls/time-texts.ts';
import { visibleName } from '../../conversation/attachments/file-chip.tsx';
import { authorName } from '../../data/organisation.ts';
import { coarsePointer, compactLayout, pageVisible } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { agentBrowserFeed } from '../../live/feed/agent-browser-feed.ts';
import { runsElsewhere } from '../../live/feed/runs-elsewhere.ts';
import { useLiveView } from '../../live/feed/use-live-view.ts';
import { handBackBrowser } from '../../live/remote/hand-back.ts';
import { isHeldHere, pageSeat } from '../../live/remote/page-seat.ts';
import { RemoteFrameView } from '../../live/remote/remote-frame-view.tsx';
import { PaneNote } from '../contents/pane-content.tsx';
import { LiveAddressBar } from './live-address-bar.tsx';
import { PointersOverlay } from './pointers/pointers-overlay.tsx';
import { SteerButtons } from './steer-buttons.tsx';

const takeOverFailure = 'Could not take the browser over';
const longestLabel = 120;

interface AgentBrowserViewProps {
  agentId: string;
  /** The agent's. */
  name?: string;
  /** The agent runs on another PC. */
  isElsewhere?: boolean;
  /** Stands at the toolbar's end. */
  trail?: ComponentChildren;
  /** Where the person may open the browser while it is closed. */
  openAt?: string;
}

/** An agent's own browser, live. The person can steer it, and take it over. */
export function AgentBrowserView({
  agentId,
  name = authorName(agentId),
  isElsewhere = runsElsewhere(agentId),
  trail,
  openAt,
}: AgentBrowserViewProps) {
  const { state, frame, error } = useLiveView(agentBrowserFeed, agentId, isElsewhere);
  const [refused, setRefused] = useState<string>();
  const [zoom, setZoom] = useState(1);
  const stage = useRef<HTMLDivElement>(null);
  const keys = useRef<HTMLInputElement>(null);
  const touch = coarsePointer.value;
  const open = state?.open === true;
  const taken = isHeldHere(state?.takeover);
  const takesInput = taken && canCall('browser.input');
  const active = state?.tabs.find((tab) => tab.active);

  useEffect(() => setRefused(undefined), [taken, frame?.tab]);
  useEffect(() => {
    if (!taken) setZoom(1);
  }, [taken]);

  function navigate(to: Omit<Sent<'browser.navigate'>, 'agentId'>): void {
    void runOrNotify(
      () => rpc.call('browser.navigate', { agentId, seat: pageSeat, ...to }),
      'The browser could not do that',
    );
  }

  function send(tab: string, input: LiveInput): Promise<unknown> {
    // They go on, so they have read why the last one was refused.
    if (input.kind === 'mouse' && input.type === 'down') setRefused(undefined);
    return rpc.call('browser.input', { agentId, tab, input, seat: pageSeat });
  }

  function offerToTakeOver(): void {
    const run = () => runOrNotify(() => takeOverBrowser(agentId), takeOverFailure);
    showToast({ title: 'To click and type here, take over', action: { label: 'Take over', run }, tag: 'take-over' });
  }

  const reopens = openAt !== undefined && state?.open === false && canCall('browser.takeover');
  const steers = open && canCall('browser.navigate') && (taken || !state.takeover);
  const status = browserStatus({
    name,
    state,
    frame,
    error: error ?? state?.error ?? refused,
    takesInput,
    touch,
    visible: pageVisible.value,
  });
  const title = visibleName(active?.title ?? '');
  return (
    <div class="live-browser">
      <div class="pane-toolbar">
        <SteerButtons
          can={{ back: steers, forward: steers, reload: steers }}
          onStep={(action) => navigate({ action })}
        />
        <LiveAddressBar url={active?.url ?? ''} disabled={!steers} onGo={(url) => navigate({ url })} />
        <TabsMenu tabs={open ? state.tabs : []} onChoose={(tab) => navigate({ tab })} />
        {trail}
      </div>
      <AgentBrowserBar
        agentId={agentId}
        name={name}
        isElsewhere={isElsewhere}
        state={state}
        openAt={reopens ? openAt : undefined}
        status={status}
        touch={
          takesInput && touch && frame ? { zoom, onZoom: setZoom, onType: () => keys.current?.focus() } : undefined
        }
        onWindow={(window) => navigate({ window })}
      />
      <div class="stage" ref={stage}>
        {frame && open ? (
          <>
            <RemoteFrameView
              frame={frame}
              takeover={takesInput}
              onWatcherClick={canCall('browser.takeover') ? offerToTakeOver : undefined}
              alt={`Browser of ${name}${title && `: ${title}`}`}
              send={send}
              onError={(refusal) => setRefused(errorText(refusal))}
              zoom={touch ? zoom : 1}
              onZoom={setZoom}
              keys={touch ? keys : undefined}
            />
            <PointersOverlay agentId={agentId} frame={frame} holder={stage} />
          </>
        ) : state && !open ? (
          <PaneNote
            icon="globe"
            text={`${name}'s browser is not open. ${reopens ? 'Open it again to use it here.' : `It opens when ${name} starts browsing.`}`}
          />
        ) : (
          <Centered>{!error && <Spinner label={`Loading ${name}'s browser`} />}</Centered>
        )}
      </div>
    </div>
  );
}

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
function AgentBrowserBar({ agentId, name, isElsewhere, state, openAt, status, touch, onWindow }: AgentBrowserBarProps) {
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

function takeOverBrowser(agentId: string): Promise<unknown> {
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

/** The tabs of a browser that runs elsewhere. */
function TabsMenu({ tabs, onChoose }: { tabs: readonly BrowserTab[]; onChoose(tab: string): void }) {
  const { button, popover } = usePopover();
  const count = tabs.length;
  const items = tabs.map((tab) => ({
    label: tabLabel(tab),
    checked: tab.active,
    onSelect: () => !tab.active && onChoose(tab.tab),
  }));
  return (
    <>
      <IconButton
        icon="caret-down"
        size="small"
        iconSize={12}
        label={count > 0 ? `Tabs, ${count} open` : 'Tabs'}
        title="Tabs"
        disabled={count === 0}
        {...button}
      />
      {count > 0 && (
        <span class="count" aria-hidden="true">
          {count}
        </span>
      )}
      <Menu {...popover} label="Tabs" placement="bottom-end" sections={[{ items }]} />
    </>
  );
}

function tabLabel({ title, url }: Pick<BrowserTab, 'title' | 'url'>): string {
  return visibleName(cutText(title, longestLabel)).trim() || hostOf(url) || url || 'New tab';
}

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
function browserStatus(shown: ShownBrowser): { text: string; tone?: 'error' | 'live'; at?: number } {
  const { state, frame, error, visible } = shown;
  // Of a live page it is news: what it asks, or where a download went.
  if (error) return { text: error, ...((!state?.live || error !== state.error) && { tone: 'error' }) };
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
