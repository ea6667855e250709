import { appAnswerText } from '../../../../common/blocks/answers/answer-text.ts';
import { blockId } from '../../../../common/blocks/block.ts';
import { errorText } from '../../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { askRequest, confirmDialog } from '../../controls/layers/ask.ts';
import { listen, together } from '../../controls/listen.ts';
import { pressedInFrame } from '../../sandbox/pressed-in-frame.ts';
import { type AppCallResult, finishLogEntry, logAppMessage } from './activity-log.ts';
import { openAskedLink } from './ask-link.ts';
import { FrameState } from './frame-state.ts';
import { guardTyping } from './guard-typing.ts';
import { greeting, hostContextOf } from './host-context.ts';
import { runHostTool } from './host-tools.ts';
import {
  type AppBlock,
  appMessageSize,
  appMessageText,
  type DisplayMode,
  type FrameRequest,
  frameHeightOf,
  isAppAction,
  isAppResponse,
  MiniAppLimits,
  miniAppLimitValues,
  readFrameRequest,
  refusedFile,
  toolError,
  wayOfWords,
} from './protocol.ts';

/** For so long a press counts as one just made, also in the browser's own account of it. */
const freshMs = 5 * secondMs;

/** The last press inside each mini-app. The browser counts it for the whole page, and another app can take the focus. */
const presses = new Map<HTMLIFrameElement, number>();

const frameWatchLimits = {
  busyMs: 2000,
  windowMs: 3000,
  heartbeatMs: 2000,
  pingEveryMs: 1000,
  answerMs: 1000,
  lateMs: 500,
};

export interface FrameHooks {
  onHeight?(height: number): void;
  onDisplayMode(mode: DisplayMode): void;
  onFreeze(note: string): void;
  /** What the person may have written in the app went nowhere; nothing once more of it arrives. */
  onLost(note?: string): void;
  /** Has the person record something for the app. */
  record(args: JsonObject): Promise<JsonObject>;
}

class UnknownMethod extends Error {}

const tooLargeText = `A mini-app can keep and send ${byteSizeText(miniAppLimitValues.messageBytes)} at once. What you last wrote in this one is more, and isn't kept.`;

/** The host's side of one frame: it checks, limits, logs and answers what the frame sends. */
export function handleFrameMessages(
  frame: HTMLIFrameElement,
  block: AppBlock,
  mode: DisplayMode,
  hooks: { readonly current: FrameHooks & { onReady(): void } },
) {
  const key = blockId(block.messageId, block.index);
  const limits = new MiniAppLimits();
  const post = (message: JsonObject) => frame.contentWindow?.postMessage({ jsonrpc: '2.0', ...message }, '*');
  const watch = watchFrame(
    frame.id,
    (id) => post({ id, method: 'ping' }),
    () => hooks.current.onFreeze('Paused – this app was using too much CPU'),
  );
  const answers = watchAnswers(frame);
  const state = new FrameState(block, (changed) =>
    post({ method: 'ui/notifications/state-changed', params: { state: changed } }),
  );
  const tools = { state, record: (args: JsonObject) => hooks.current.record(args) };
  let initialized = false;
  let completing = false;
  let resizing = 0;
  /** The way by which something was lost last. */
  let lostBy: string | undefined;

  async function receive(data: unknown): Promise<void> {
    const { id } = asObject(data);
    const answer = (fields: JsonObject) =>
      void ((typeof id === 'number' || typeof id === 'string') && post({ id, ...fields }));
    const size = appMessageSize(data);
    const log = (result: AppCallResult) => logAppMessage(key, data, size, result);
    const request = readFrameRequest(data);
    /** An app need not tell of a refusal. Without a note, this way is open again. */
    const lost = (note?: string) => {
      const way = request && wayOfWords(request);
      if (!way || (!note && lostBy !== undefined && lostBy !== way)) return;
      lostBy = note && way;
      hooks.current.onLost(note);
    };
    if (size > miniAppLimitValues.messageBytes) {
      log('too-large');
      lost(tooLargeText);
      return answer({ error: { code: -32600, message: 'Message too large' } });
    }
    if (!request) {
      if (!isAppResponse(data)) log('invalid');
      return;
    }
    if (request.method === 'ui/notifications/size-changed') {
      log('ok');
      return resize(frameHeightOf(request.params.height));
    }
    // An app that spends its first second on calls must not escape the watch by having this one refused.
    const startsWatch = request.method === 'ui/notifications/initialized' && !initialized;
    if (!isPersons(request) && !limits.allow(isAppAction(request), performance.now()) && !startsWatch) {
      log('limited');
      lost('This mini-app sends too much at once. Not all of it arrived.');
      return answer({ error: { code: -32000, message: 'Too many requests' } });
    }
    const entry = log('pending');
    try {
      const result = await handle(request);
      finishLogEntry(entry, result.isError ? 'error' : 'ok');
      lost(refusedFile(request, result));
      answer({ result });
    } catch (error) {
      finishLogEntry(entry, 'error');
      lost(`What you last did in this mini-app didn't arrive: ${errorText(error)}`);
      answer({ error: { code: error instanceof UnknownMethod ? -32601 : -32603, message: errorText(error) } });
    }
  }

  /** What the person typed or sends off is never refused for what the app did before. */
  function isPersons({ method, params }: FrameRequest): boolean {
    if (method !== 'tools/call') return false;
    return params.name === 'ot_state_set' || (params.name === 'ot_complete' && !completing && answers.isPressed());
  }

  /** For the app's state, which also counts when the frame went right after it was sent. */
  function givePort(): void {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => void receive(data);
    const message = { jsonrpc: '2.0', method: 'ui/notifications/state-port' };
    frame.contentWindow?.postMessage(message, '*', [port2]);
  }

  function resize(height: number | undefined): void {
    if (!height) return;
    cancelAnimationFrame(resizing);
    resizing = requestAnimationFrame(() => hooks.current.onHeight?.(height));
  }

  async function handle({ method, params }: FrameRequest): Promise<JsonObject> {
    switch (method) {
      case 'ui/initialize':
        givePort();
        return greeting(frame, mode);
      case 'ui/notifications/initialized':
        initialized = true;
        watch.initialized();
        hooks.current.onReady();
        return {};
      case 'tools/call': {
        const args = asObject(params.arguments);
        return params.name === 'ot_complete' && block.attrs.todo
          ? complete(args)
          : runHostTool(block, params.name, args, tools);
      }
      case 'ui/message': {
        const text = appMessageText(params);
        if (!text) return toolError('Empty message.');
        await runHostTool(block, 'ot_event', { name: 'prompt', data: { text } }, tools);
        return {};
      }
      case 'ui/open-link':
        return (await openAskedLink(asText(params.url).trim())) ? {} : { isError: true };
      case 'ui/request-display-mode': {
        const wanted = params.mode === 'fullscreen' ? 'fullscreen' : 'inline';
        hooks.current.onDisplayMode(wanted);
        return { mode: wanted };
      }
      default:
        throw new UnknownMethod('Method not found');
    }
  }

  async function complete(args: JsonObject): Promise<JsonObject> {
    completing = true;
    try {
      return (await answers.isPersons(args.data, block.attrs.title))
        ? await runHostTool(block, 'ot_complete', args, tools)
        : toolError('The person did not send the answer.');
    } finally {
      completing = false;
    }
  }

  const stopListening = listen(window, 'message', ({ source, data }) => {
    if (!source || source !== frame.contentWindow) return;
    watch.alive();
    if (data === pressedInFrame) return answers.pressed();
    void receive(data);
  });
  return {
    stop: together(
      stopListening,
      guardTyping(frame, () => hooks.current.onFreeze('Paused – this app kept taking the keyboard')),
      watch.dispose,
      answers.stop,
      state.stop,
      () => cancelAnimationFrame(resizing),
    ),
    themeChanged() {
      if (initialized) post({ method: 'ui/notifications/host-context-changed', params: hostContextOf(frame, mode) });
    },
  };
}

/**
 * A mini-app's answer to its own to-do counts as the person's, so it needs a press of theirs: one just made inside the
 * app, or on a button of ours that shows the answer.
 */
function watchAnswers(frame: HTMLIFrameElement) {
  let pressedOutside = -Infinity;
  const note = () => (pressedOutside = performance.now());
  const options = { capture: true };
  const isPressed = () =>
    navigator.userActivation?.isActive === true &&
    document.activeElement === frame &&
    performance.now() - pressedOutside > freshMs &&
    [...presses].every(([other, at]) => other === frame || performance.now() - at > freshMs);
  return {
    isPressed,
    pressed: () => void presses.set(frame, performance.now()),
    stop: together(
      () => presses.delete(frame),
      listen(window, 'pointerdown', note, options),
      listen(window, 'keydown', note, options),
    ),
    async isPersons(answer: unknown, title = 'this mini-app'): Promise<boolean> {
      if (isPressed()) return true;
      if (askRequest.peek()) return false;
      const body = appAnswerText(answer);
      return confirmDialog({ title: `Send the answer of ${title}?`, body, confirmLabel: 'Send', careful: true });
    },
  };
}

/** Trips once, when a frame that has answered before falls silent, or when it keeps the page's own thread busy. */
function watchFrame(elementId: string, sendPing: (id: string) => void, onTrip: () => void) {
  const { heartbeatMs, pingEveryMs, answerMs, lateMs } = frameWatchLimits;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let silentSince: number | undefined;
  let [started, armed, pings] = [false, false, 0];

  function restart(): void {
    clearTimeout(timer);
    silentSince = undefined;
    armed = false;
    if (started && !document.hidden) ping();
  }

  function ping(): void {
    silentSince ??= performance.now();
    sendPing(`ot-ping-${++pings}`);
    const dueAt = performance.now() + answerMs;
    timer = setTimeout(() => check(dueAt), answerMs);
  }

  function check(dueAt: number): void {
    const now = performance.now();
    // A timer that comes late means that the computer slept, not the frame.
    if (now - dueAt > lateMs) silentSince = now;
    if (!armed || silentSince === undefined) return;
    if (now - silentSince >= heartbeatMs) trip();
    else ping();
  }

  function trip(): void {
    dispose();
    onTrip();
  }

  const dispose = together(listen(document, 'visibilitychange', restart), watchLongTasks(elementId, trip), () => {
    started = false;
    restart();
  });
  return {
    dispose,
    initialized() {
      if (started) return;
      started = true;
      restart();
    },
    alive() {
      if (silentSince === undefined) return;
      armed = true;
      silentSince = undefined;
      clearTimeout(timer);
      timer = setTimeout(ping, pingEveryMs);
    },
  };
}

function watchLongTasks(elementId: string, onBusy: () => void): (() => void) | undefined {
  if (!PerformanceObserver.supportedEntryTypes.includes('longtask')) return undefined;
  let tasks: { start: number; end: number }[] = [];
  const observer = new PerformanceObserver((list) => {
    for (const entry of list.getEntries()) {
      const containers: { containerId: string }[] = Reflect.get(entry, 'attribution') ?? [];
      if (!containers.some(({ containerId }) => containerId === elementId)) continue;
      const task = { start: entry.startTime, end: entry.startTime + entry.duration };
      const from = task.end - frameWatchLimits.windowMs;
      tasks = [...tasks.filter(({ end }) => end > from), task];
      const busyMs = tasks.reduce((sum, { start, end }) => sum + end - Math.max(start, from), 0);
      if (busyMs > frameWatchLimits.busyMs) return onBusy();
    }
  });
  observer.observe({ type: 'longtask' });
  return () => observer.disconnect();
}
