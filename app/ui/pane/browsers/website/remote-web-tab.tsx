import '../live-browser.css';
import './remote-web-tab.css';
import type { ComponentChildren, RefObject } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { LiveInput } from '../../../../../common/browser/live-input.ts';
import { errorText } from '../../../../../common/errors.ts';
import type { Sent } from '../../../../../common/methods/methods.ts';
import type { SideTabState } from '../../../../../common/records/live-view.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { Button, IconButton } from '../../../controls/button.tsx';
import { Centered } from '../../../controls/empty-state.tsx';
import { Icon } from '../../../controls/icon.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';
import { runOrNotify, showToast, toastError } from '../../../controls/notices/toasts.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { companyPcs } from '../../../data/company-pcs.ts';
import { deviceList } from '../../../data/devices.ts';
import { coarsePointer } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { readLocal, writeLocal } from '../../../foundation/storage/local-store.ts';
import { shownError, useDelayedError } from '../../../live/feed/shown-error.ts';
import { sideTabFeed, sideTabKey, sideViewSizes, viewSize } from '../../../live/feed/side-tab-feed.ts';
import { useLiveView } from '../../../live/feed/use-live-view.ts';
import { RemoteFrameView } from '../../../live/remote/remote-frame-view.tsx';
import { PaneNote } from '../../contents/pane-content.tsx';
import { takeWholeAddress } from '../../tabs/whole-addresses.ts';
import { useKeptFocus } from '../../use-kept-focus.ts';
import { LiveAddressBar } from '../live-address-bar.tsx';
import { SteerButtons } from '../steer-buttons.tsx';
import { OpenOutsideButton } from './open-outside-button.tsx';

const REMOTE_IN_FLIGHT = 8;
const KEYS_AFTER_TAP_MS = 2000;
const sameFailureMs = 5000;
const INPUT_MODE_KEY = 'ot.remote.inputMode';
const longestName = 60;
/** By device, as its tabs last said. */
const heard = new Map<string, string>();

interface RemoteWebTabProps {
  /** The PC whose window has the tab; empty for the one that this page talks to. */
  device: string;
  tab: string;
  /** What is known of the page before its first word. */
  title?: string;
  url?: string;
  /** Stands at the toolbar's end. */
  trail?: ComponentChildren;
}

/** A website in the window of a PC, seen and used from elsewhere. */
export function RemoteWebTab({ device, tab, title = '', url = '', trail }: RemoteWebTabProps) {
  const key = sideTabKey(device, tab);
  const place = { tab, ...(device && { device }) };
  const stage = useRef<HTMLDivElement>(null);
  const keys = useRef<HTMLInputElement>(null);
  const lastUp = useRef(Number.NEGATIVE_INFINITY);
  const lastFailure = useRef({ text: '', at: 0 });
  const [zoom, setZoom] = useState(1);
  const [mode, toggleMode] = useInputMode();
  useViewSize(key, stage, keys);
  const view = useLiveView(sideTabFeed, key);
  const { state, frame } = view;
  const error = useDelayedError(shownError(view));
  const pc = usePcName(device, state?.pc);
  const touch = coarsePointer.value;
  const takesInput = canCall('side.input');
  const steers = state !== null && error === undefined && canCall('side.nav');
  /** The PC itself is there and says what is wrong: a page that hangs can be loaded anew. */
  const reloads = steers || (state?.open === true && state.error !== undefined && !view.error && canCall('side.nav'));
  const pageTitle = visibleName(state?.title || title);
  const address = state?.url || url;
  const editing = state?.editing;
  useKeptFocus(stage, '.remote-frame[tabindex]');

  useEffect(() => {
    const field = keys.current;
    const isTyping = field !== null && document.activeElement === field;
    if (editing === undefined && isTyping) field.blur();
    if (editing === undefined || isTyping || Date.now() - lastUp.current >= KEYS_AFTER_TAP_MS) return;
    field?.focus({ preventScroll: true });
  }, [editing]);

  useSavedNews(state, pc);

  function navigate(to: Omit<Sent<'side.nav'>, 'tab' | 'device'>): void {
    void runOrNotify(() => rpc.call('side.nav', { ...place, ...to }), 'The page could not do that');
  }

  useEffect(() => {
    const whole = steers ? takeWholeAddress(tab) : undefined;
    if (whole) navigate({ url: whole });
  }, [steers, tab]);

  function send(shownTab: string, input: LiveInput): Promise<unknown> {
    if (input.kind === 'mouse' && input.type === 'up') lastUp.current = Date.now();
    return rpc.call('side.input', { ...place, tab: shownTab, input });
  }

  function onRefused(refusal: unknown): void {
    const text = errorText(refusal);
    const { text: before, at } = lastFailure.current;
    if (text === before && Date.now() - at < sameFailureMs) return;
    lastFailure.current = { text, at: Date.now() };
    toastError(refusal, 'The page did not take that');
  }

  function openKeyboard(): void {
    // A field that has the focus already would not open it again.
    keys.current?.blur();
    keys.current?.focus({ preventScroll: true });
  }

  return (
    <section class="live-browser remote-web" aria-label="Website on another PC">
      <div class="pane-toolbar">
        <SteerButtons
          can={{ back: steers && state.back, forward: steers && state.forward, reload: reloads }}
          onStep={(action) => navigate({ action })}
        />
        <span class="place" title={`This page runs on ${pc} – clicks and keys go there`}>
          <Icon name="monitor" size={16} />
          <span class="ellipsis">on {pc}</span>
        </span>
        {touch && (
          <IconButton
            icon="cursor-click"
            size="small"
            label={mode === 'pad' ? 'Touchpad: drag to move the cursor, tap to click' : 'Touch: tap where you click'}
            pressed={mode === 'pad'}
            onClick={toggleMode}
          />
        )}
        <LiveAddressBar url={address} disabled={!steers} takesAsks onGo={(typed) => navigate({ url: typed })} />
        {trail}
      </div>
      <div class="stage" ref={stage}>
        {error !== undefined ? (
          <PaneNote icon="monitor" text={error}>
            {address && <OpenOutsideButton url={address} />}
          </PaneNote>
        ) : frame ? (
          <RemoteFrameView
            frame={frame}
            takeover={takesInput}
            alt={`Page on ${pc}${pageTitle && `: ${pageTitle}`}`}
            send={send}
            onError={onRefused}
            inFlight={REMOTE_IN_FLIGHT}
            autoFocus={false}
            appKeys
            zoom={touch ? zoom : 1}
            onZoom={setZoom}
            mode={touch ? mode : 'touch'}
            keys={touch ? keys : undefined}
          />
        ) : (
          <Centered>
            <Spinner label="Loading the page" />
          </Centered>
        )}
        {touch && takesInput && frame && error === undefined && (
          <div class="touch-tools">
            <Button title="Open the keyboard and type into the page" onClick={openKeyboard}>
              Type
            </Button>
            <IconButton
              icon={zoom > 1 ? 'arrows-in' : 'arrows-out'}
              label={zoom > 1 ? 'Fit the page into the view' : 'Show the page at twice the size'}
              pressed={zoom > 1}
              onClick={() => setZoom(zoom > 1 ? 1 : 2)}
            />
          </div>
        )}
        {steers && state.dialog && (
          <RemoteWebDialog dialog={state.dialog} pc={pc} onAnswer={(dialog) => navigate({ dialog })} />
        )}
      </div>
    </section>
  );
}

/** A file that the page saves lies on that PC, and changes nothing in the picture. */
function useSavedNews(state: SideTabState | null, pc: string): void {
  const saved = state?.saved;
  /** What was saved there before is no news. */
  const known = useRef<number | null>(null);
  useEffect(() => {
    if (!state) return;
    if (saved && known.current !== null && known.current !== saved.file) {
      if (saved.failed) toastError(saved.name, `Download on ${pc} failed`);
      else showToast({ title: `Saved on ${pc}`, body: saved.name });
    }
    known.current = saved?.file ?? -1;
  }, [state === null, saved?.file]);
}

type InputMode = 'touch' | 'pad';

/** How fingers use a website that runs elsewhere: kept in this browser, for all of them. */
function useInputMode(): [mode: InputMode, toggle: () => void] {
  const [mode, setMode] = useState<InputMode>(readLocal(INPUT_MODE_KEY) === 'pad' ? 'pad' : 'touch');
  function toggle(): void {
    const next = mode === 'pad' ? 'touch' : 'pad';
    setMode(next);
    writeLocal(INPUT_MODE_KEY, next);
  }
  return [mode, toggle];
}

interface RemoteWebDialogProps {
  dialog: NonNullable<SideTabState['dialog']>;
  pc: string;
  onAnswer(answer: 'accept' | 'dismiss'): void;
}

/** What a website asks its person. The page stands still until it is answered. */
function RemoteWebDialog({ dialog: { type, message }, pc, onAnswer }: RemoteWebDialogProps) {
  const box = useRef<HTMLDivElement>(null);
  // Keys that were on their way to the page must press no button here.
  useLayoutEffect(() => {
    if (box.current?.parentElement?.contains(document.activeElement)) box.current.focus();
  }, []);
  const title = `The page on ${pc} asks`;
  return (
    <div class="page-dialog" role="alertdialog" aria-label={title} tabIndex={-1} ref={box}>
      <div>
        <b>{title}</b>
        <p>{message || (type === 'beforeunload' ? 'Leave this page?' : 'The page asks for an answer.')}</p>
        <DialogActions>
          {type !== 'alert' && <Button onClick={() => onAnswer('dismiss')}>Cancel</Button>}
          <Button variant="primary" onClick={() => onAnswer('accept')}>
            OK
          </Button>
        </DialogActions>
      </div>
    </div>
  );
}

/** Without a device, of the PC whose runtime this page talks to. */
function usePcName(device: string, said: string | undefined): string {
  if (said) heard.set(device, visibleName(cutText(said, longestName)));
  const name = heard.get(device);
  const pcs = companyPcs(deviceList.use(name === undefined));
  return name ?? (pcs.find(({ id, self }) => (device ? id === device : self))?.name || 'another PC');
}

/** The PC lays the page out for the room that it has here. `keys` opens the keyboard of a touch screen. */
function useViewSize(
  key: string,
  stage: RefObject<HTMLElement | null>,
  keys: RefObject<HTMLInputElement | null>,
): void {
  useLayoutEffect(() => {
    const box = stage.current;
    if (!box) return undefined;
    function measure({ clientWidth: width, clientHeight: height }: HTMLElement): void {
      if (width < 1 || height < 1) return;
      const size = viewSize({ width, height });
      const before = sideViewSizes.get(key);
      const isSameWidth = before?.width === size.width;
      // A keyboard that opens over the view must not squeeze the page.
      const isKeyboard = keys.current !== null && document.activeElement === keys.current;
      if (isSameWidth && (size.height === before.height || (isKeyboard && size.height < before.height))) return;
      sideViewSizes.set(key, size);
      sideTabFeed.refresh(key);
    }
    measure(box);
    const observer = new ResizeObserver(() => measure(box));
    observer.observe(box);
    return () => observer.disconnect();
  }, [key]);
}
