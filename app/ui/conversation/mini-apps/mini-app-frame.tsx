import './mini-app-frame.css';
import { signal } from '@preact/signals';
import type { RefObject } from 'preact';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { blockId } from '../../../../common/blocks/block.ts';
import { uiLimits } from '../../../../common/blocks/limits.ts';
import type { AppPermission } from '../../../../common/blocks/message/app-attrs.ts';
import { asObject, type JsonObject } from '../../../../common/json.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { fnvKey } from '../../../../common/text/fnv.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Sheet } from '../../controls/layers/dialog.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { SignalMap } from '../../data/signal-map.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';
import { type AppLogEntry, appActivityLog, summarizeActivity } from './activity-log.ts';
import { MiniAppHost } from './mini-app-host.tsx';
import type { AppBlock } from './protocol.ts';

const framePermissionNames = { microphone: 'microphone', camera: 'camera', 'clipboard-write': 'clipboard' };
const appFrameHeights = new SignalMap<number>();
/** What is said in the place of each paused app. */
const pausedAppFrames = new SignalMap<string>();
/** What is said beside apps that took more from the person than they can pass on. */
const lostWords = new SignalMap<string>();

const resultWords = {
  pending: 'running',
  ok: '',
  error: 'failed',
  limited: 'refused: too many calls',
  'too-large': 'refused: too large',
  invalid: 'not understood',
};

/** The frames that may run, the one used longest ago first. A pinned one is never pushed out. */
class FramePool {
  readonly #live = signal<{ id: string; pinned: boolean }[]>([]);

  isLive(id: string): boolean {
    return this.#live.value.some((frame) => frame.id === id);
  }

  acquire(id: string, pinned = false): void {
    const others = this.#live.peek().filter((frame) => frame.id !== id);
    const dropped = others.length >= uiLimits.liveAppFrames ? others.find((frame) => !frame.pinned) : undefined;
    const kept = others.filter((frame) => frame !== dropped);
    if (kept.length < uiLimits.liveAppFrames) this.#live.value = [...kept, { id, pinned }];
  }

  release(id: string): void {
    this.#live.value = this.#live.peek().filter((frame) => frame.id !== id);
  }
}

const appFramePool = new FramePool();

/** The finished mini-app of an agent's message. It runs while it is near the screen and has a place in the pool. */
export function MiniAppFrame({ html, ...block }: AppBlock & { html: string }) {
  const { title, permissions, expand } = block.attrs;
  // An app can open itself large, and names itself: nobody may take it for a dialog of ours.
  const marked = title ? `Mini-app · ${title}` : 'Mini-app';
  const key = blockId(block.messageId, block.index);
  const place = useRef<HTMLDivElement>(null);
  const onScreen = useOnScreen(place);
  const [large, setLarge] = useState(false);
  const closedByPerson = useRef(false);
  const [granted, setGranted] = useState(() => readAppGrants()[key]);
  const grant = useMemo(() => grantOf(permissions, html), [permissions, html]);
  const paused = pausedAppFrames.get(key);
  const height = appFrameHeights.get(key) ?? 120;
  const poolId = large ? `${key}:full` : key;
  const mayRun = canCall('blocks.sandboxUrl');
  const wanted = mayRun && !paused && (large || onScreen);
  const live = appFramePool.isLive(poolId) && wanted;

  useLayoutEffect(() => {
    if (wanted) appFramePool.acquire(poolId, large);
    return () => appFramePool.release(poolId);
  }, [poolId, wanted]);

  function allow(): void {
    grantApp(key, grant);
    setGranted(grant);
  }

  function closeLarge(): void {
    closedByPerson.current = true;
    setLarge(false);
  }

  const host = live && (
    <MiniAppHost
      key={`${grant}:${granted === grant}`}
      block={block}
      mode={large ? 'fullscreen' : 'inline'}
      allow={granted === grant ? permissions.join('; ') : ''}
      height={large ? undefined : height}
      onHeight={(reported) => large || appFrameHeights.set(key, reported)}
      onDisplayMode={(mode) => setLarge(mode === 'fullscreen' && (large || !closedByPerson.current))}
      onLost={(note) => (note ? lostWords.set(key, note) : lostWords.delete(key))}
      onFreeze={(note) => {
        pausedAppFrames.set(key, note);
        setLarge(false);
      }}
    />
  );
  const note = lostWords.get(key);
  const lost = note && (
    <small role="alert" class="toned tone-error">
      {note}
    </small>
  );
  return (
    <div ref={place} class="mini-app">
      {mayRun && permissions.length > 0 && granted !== grant && (
        <p class="line muted">
          <Icon name="shield-check" size={16} />
          <span class="grow">Asks for: {permissions.map((name) => framePermissionNames[name]).join(', ')}</span>
          <Button onClick={allow}>Allow</Button>
        </p>
      )}
      {/* It keeps its height while one of them takes the other's place: the chat would move, and leave its newest line. */}
      <div class="stage" style={{ minHeight: `${height}px` }}>
        {(!large && host) || (
          <div class="resting">
            {!mayRun && session.value && 'Mini-apps run only for the owner of the organisation.'}
            {paused && (
              <>
                {paused}
                <Button onClick={() => pausedAppFrames.delete(key)}>Resume</Button>
              </>
            )}
            {wanted && !large && (
              <Button onClick={() => appFramePool.acquire(key)}>{title ? `Show ${title}` : 'Show'}</Button>
            )}
          </div>
        )}
      </div>
      {!large && lost}
      <div class="line">
        <small class="grow ellipsis">{marked}</small>
        {expand && live && !large && (
          <IconButton icon="app-window" size="small" label="Open larger" onClick={() => setLarge(true)} />
        )}
        {mayRun && !large && <AppActivity frame={key} />}
      </div>
      <Sheet open={large} title={marked} width={1200} onClose={closeLarge}>
        {large && lost}
        {large && host}
      </Sheet>
    </div>
  );
}

function useOnScreen(element: RefObject<Element | null>): boolean {
  const [onScreen, setOnScreen] = useState(false);
  useEffect(() => {
    if (!element.current) return undefined;
    const observer = new IntersectionObserver((entries) => setOnScreen(entries.at(-1)?.isIntersecting === true), {
      root: element.current.closest('.message-scroller'),
      rootMargin: '200px 0px',
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return onScreen;
}

/** A grant holds for these permissions and this code only, since an agent can edit its message. */
function grantOf(permissions: AppPermission[], html: string): string {
  return `${permissions.join(' ')}:${fnvKey(html)}`;
}

function readAppGrants(): JsonObject {
  return asObject(readLocalJson('ot.appGrants'));
}

function grantApp(key: string, grant: string): void {
  writeLocal('ot.appGrants', JSON.stringify({ ...readAppGrants(), [key]: grant }));
}

function AppActivity({ frame }: { frame: string }) {
  const { button, popover } = usePopover('dialog');
  return (
    <>
      <Button variant="ghost" {...button}>
        Activity
      </Button>
      <Popover {...popover} role="dialog" label="Mini-app activity" class="mini-app-activity" width={340}>
        {popover.open && <ActivityRows frame={frame} />}
      </Popover>
    </>
  );
}

function ActivityRows({ frame }: { frame: string }) {
  const rows = summarizeActivity(appActivityLog.value.filter((entry) => entry.frame === frame));
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled by the keyboard too.
    <div class="stack" tabIndex={0}>
      <small>
        {rows.length > 0
          ? 'What this mini-app asked the app to do · names and sizes only'
          : 'This mini-app has not called the app yet.'}
      </small>
      {rows.map((row, place) => (
        <div key={place} class="line">
          <div class="grow">
            {row.count > 1 ? `${row.label} ×${row.count}` : row.label}
            <small>{activityDetail(row)}</small>
          </div>
          <small title={fullTime(row.at)}>
            {new Date(row.at).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit', second: '2-digit' })}
          </small>
        </div>
      ))}
    </div>
  );
}

function activityDetail({ name, bytes, ms, result }: AppLogEntry): string {
  return [name, bytes < 0 ? 'size unknown' : byteSizeText(bytes), ms && `${ms} ms`, resultWords[result]]
    .filter(Boolean)
    .join(' · ');
}
