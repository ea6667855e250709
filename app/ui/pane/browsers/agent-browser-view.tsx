import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { LiveInput } from '../../../../common/browser/live-input.ts';
import { errorText } from '../../../../common/errors.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import { Centered } from '../../controls/empty-state.tsx';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { visibleName } from '../../conversation/attachments/file-chip.tsx';
import { authorName } from '../../data/organisation.ts';
import { coarsePointer, pageVisible } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { agentBrowserFeed } from '../../live/feed/agent-browser-feed.ts';
import { runsElsewhere } from '../../live/feed/runs-elsewhere.ts';
import { useLiveView } from '../../live/feed/use-live-view.ts';
import { isHeldHere, pageSeat } from '../../live/remote/page-seat.ts';
import { RemoteFrameView } from '../../live/remote/remote-frame-view.tsx';
import { PaneNote } from '../contents/pane-content.tsx';
import { AgentBrowserBar, takeOverBrowser, takeOverFailure } from './agent-browser-bar.tsx';
import { browserStatus } from './agent-browser-texts.ts';
import { LiveAddressBar } from './live-address-bar.tsx';
import { PointersOverlay } from './pointers/pointers-overlay.tsx';
import { SteerButtons } from './steer-buttons.tsx';
import { TabsMenu } from './tabs-menu.tsx';
import './live-browser.css';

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
