import { InOrder } from '../../../../common/in-order.ts';
import { gzipMark } from '../../../../common/page-line.ts';
import { shownPcName } from '../../../../common/records/system-info.ts';
import { fnvKey } from '../../../../common/text/fnv.ts';
import { appVersion } from '../../../../common/version.ts';
import { hostedShell } from '../hosts.ts';
import { AccessMark, type Refusal } from './access-mark.ts';
import { enterCompany, followIds } from './enter-company.ts';
import { type PageKey, waysIn } from './page-key.ts';
import type { SealedLine } from './page-proof.ts';
import { changeToken, openProvenLine, Refused, socketAddress } from './proven-line.ts';
import type { Link, RpcClient } from './rpc-client.ts';

const handshakeMs = 10_000;
/** The runtime beats every 15 s. */
const silenceMs = 60_000;
/** Within this time, it answers a page that asks whether it is there. */
const answerMs = 8_000;
/** The same, when the device says that it has no network. */
const soonMs = 3_000;
const accessMark = new AccessMark();

export interface SocketLink extends Link {
  opened: Promise<void>;
  close(): void;
}

/** The web app's link: a WebSocket to the runtime that served the page, which first proves that it is that. */
export async function openSocket(client: RpcClient): Promise<Link> {
  if (hostedShell) return openHosted(client);
  let refusal: Refusal | null = null;
  for (const way of waysIn()) {
    try {
      const key = typeof way === 'string' ? await changeToken(way) : way;
      return await establish(client, await connect(client, key), key.company);
    } catch (error) {
      if (!(error instanceof Refused)) throw error;
      refusal = error.code ? accessMark.closed(error.code, typeof way === 'string' ? way : way.secret) : null;
    }
  }
  noteRefusal(client, refusal);
  throw new Error('not signed in');
}

/** The iPhone's app carries the page's frames over a link that it proves and seals by itself. */
async function openHosted(client: RpcClient): Promise<Link> {
  const [token] = waysIn();
  if (typeof token !== 'string') throw new Error('no token');
  const socket = new WebSocket(socketAddress());
  const opened = new Promise<void>((resolve) => {
    socket.onopen = () => {
      const deviceName = navigator.userAgent.slice(0, 80);
      socket.send(JSON.stringify({ protocol: 1, token, client: 'pwa', deviceName }));
      resolve();
    };
  });
  return establish(client, carry(client, socket, token, opened), fnvKey(token));
}

/** Resolves once the runtime has answered, is new enough, and belongs to the page's company. */
export async function establish(client: RpcClient, link: SocketLink, companyIfUntold: string): Promise<Link> {
  const limit = setTimeout(link.close, handshakeMs);
  const ended = link.closed.then(() => Promise.reject(new Error('socket closed')));
  try {
    await Promise.race([handshake(client, link, companyIfUntold), ended]);
    return link;
  } catch (error) {
    link.close();
    throw error;
  } finally {
    clearTimeout(limit);
  }
}

async function handshake(client: RpcClient, link: SocketLink, companyIfUntold: string): Promise<void> {
  await link.opened;
  const info = await client.callOver(link, 'system.info').catch(() => undefined);
  if (!info) return;
  const tooOld = isOlder(info.version, appVersion);
  client.outdated.value = tooOld ? shownPcName(info) || 'your PC' : null;
  if (tooOld) throw new Error('PC too old');
  if (!(await enterCompany(info.deviceId ?? companyIfUntold))) throw new Error('another company');
  await followIds(client, link);
}

async function connect(client: RpcClient, key: PageKey): Promise<SocketLink> {
  // Only there can nobody else have the port.
  const port = location.hostname === '127.0.0.1' ? Number(location.port) : undefined;
  const { socket, line, welcome } = await openProvenLine(key, { port, gzip: 'DecompressionStream' in globalThis });
  return carry(client, socket, key.secret, Promise.resolve(), welcome.open ? undefined : line);
}

function carry(
  client: RpcClient,
  socket: WebSocket,
  shown: string,
  opened: Promise<void>,
  line?: SealedLine,
): SocketLink {
  const send = (frame: object) => socket.send(line?.seal(JSON.stringify(frame)) ?? JSON.stringify(frame));
  let silence: ReturnType<typeof setTimeout> | undefined;
  let markClosed = () => {};
  const closed = new Promise<void>((resolve) => (markClosed = resolve));
  // Does not wait for the closing handshake: a dead peer never finishes it.
  const close = () => {
    clearTimeout(silence);
    socket.onopen = socket.onmessage = socket.onclose = null;
    socket.close();
    markClosed();
  };
  const frames = new InOrder<string | undefined>((text) => {
    // What belongs to a lost link must not mix with what the next one brings.
    if (!socket.onmessage) return;
    if (text === undefined) return close();
    if (client.refused.value) accessMark.answered();
    client.refused.value = null;
    client.receiveFrame(text);
  });
  socket.onmessage = ({ data }) => {
    clearTimeout(silence);
    silence = setTimeout(close, silenceMs);
    // On a sealed line, only the runtime's beat comes as it is.
    if (!line) frames.add(String(data));
    else frames.add(data instanceof ArrayBuffer ? textOf(line.openBytes(new Uint8Array(data))) : '');
  };
  socket.onclose = ({ code }) => {
    noteRefusal(client, accessMark.closed(code, shown));
    close();
  };
  const link: SocketLink = {
    send,
    opened,
    closed,
    close,
    check(soon) {
      // Behind a large file that is still going out, the question would come late.
      if (socket.bufferedAmount > 0 && !soon) return;
      clearTimeout(silence);
      silence = setTimeout(close, soon ? soonMs : answerMs);
      client.callOver(link, 'system.info').catch(() => {});
    },
  };
  return link;
}

/** Nothing for a frame that cannot be read. */
function textOf(frame: Uint8Array | undefined): string | undefined | Promise<string | undefined> {
  if (frame?.[0] !== gzipMark) return frame && new TextDecoder().decode(frame);
  const plain = new Blob([new Uint8Array(frame)]).stream().pipeThrough(new DecompressionStream('gzip'));
  return new Response(plain).text().catch(() => undefined);
}

function noteRefusal(client: RpcClient, refusal: Refusal | null): void {
  if (!refusal) return;
  client.refused.value = refusal;
  client.outdated.value = null;
}

/** Within one minor version, pages and runtimes understand each other. */
function isOlder(version: string, than: string): boolean {
  const minor = (text: string) => text.split('.', 2).join('.');
  return minor(version).localeCompare(minor(than), 'en', { numeric: true }) < 0;
}
