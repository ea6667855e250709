import { errorData } from '../../../../../common/error-data.ts';
import { throwNotFound } from '../../../../../common/errors.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { asText, isPlainObject } from '../../../../../common/json.ts';
import { together } from '../../../controls/listen.ts';
import type { Refusal } from '../access-mark.ts';
import type { SocketLink } from '../open-socket.ts';
import { establish } from '../open-socket.ts';
import type { Link, RpcClient } from '../rpc-client.ts';
import { nativePost, onNative } from './native-port.ts';

const openLimitMs = 5000;
const served = new Map<string, (params: unknown) => unknown>();
/** Events that the page hears from the phone's replica, and not from the PC as well. */
export const replicaEvents = new Set<unknown>();

/** Answers a request that the PC sends to the phone. */
export function serve(method: string, handler: (params: unknown) => unknown): void {
  served.set(method, handler);
}

/** The phone's link: its host relays frames to the company's PC and back. */
export function openNativeLink(client: RpcClient): Promise<Link> {
  client.skipIds();
  // The page first hears whose company it is and which ids have moved, and may have to empty its storage.
  const established: Promise<Link> = establish(
    client,
    connect(client, () => established),
    'phone',
  );
  return established;
}

function connect(client: RpcClient, established: () => Promise<unknown>): SocketLink {
  let [isOpen, syncReady] = [false, false];
  let [markOpened, markClosed] = [() => {}, () => {}];
  const opened = new Promise<void>((resolve) => (markOpened = resolve));
  const closed = new Promise<void>((resolve) => (markClosed = resolve));
  const limit = setTimeout(markClosed, openLimitMs);
  const send = (frame: object) => {
    if (!isOpen) throw new Error('The socket is not open.');
    if (!nativePost({ t: 'link', f: frame })) markClosed();
  };

  const stop = together(
    onNative('link.state', (state) => {
      syncReady = state.syncReady === true;
      if (state.up !== true) client.refused.value = refusalOf(state.code);
      if (isOpen && state.up !== true) markClosed();
      if (isOpen || state.up !== true) return;
      isOpen = true;
      clearTimeout(limit);
      markOpened();
      if (syncReady) nativePost({ t: 'sync.ready' });
    }),
    onNative(
      'sync.probe',
      ({ probe }) => isOpen && Number.isSafeInteger(probe) && nativePost({ t: 'sync.ready', probe }),
    ),
    onNative('link', ({ f: frame }) => {
      if (!isOpen || !isPlainObject(frame)) return;
      client.refused.value = null;
      if (replicaEvents.has(frame.event)) return;
      if (!('id' in frame && 'method' in frame)) return client.receiveFrame(frame);
      if (syncReady && frame.method === 'sync.lists') nativePost({ t: 'sync.lists-received', id: frame.id });
      void answerRequest(frame, established()).then((reply) => isOpen && send(reply));
    }),
  );
  void closed.then(() => {
    isOpen = false;
    clearTimeout(limit);
    stop();
  });
  return { send, opened, closed, close: markClosed };
}

/** The host repeats why the company turned the phone away for as long as that holds. */
function refusalOf(code: unknown): Refusal | null {
  return code === 4401 || code === 4403 || code === 4404 ? code : null;
}

async function answerRequest({ id, method, params }: JsonObject, ready: Promise<unknown>): Promise<object> {
  try {
    await ready;
    const handler = served.get(asText(method)) ?? throwNotFound(`Method ${asText(method)}`);
    return { id, result: await handler(params) };
  } catch (error) {
    return { id, error: errorData(error) };
  }
}
