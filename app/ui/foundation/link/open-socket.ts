import { shownPcName } from '../../../../common/records/system-info.ts';
import { fnvKey } from '../../../../common/text/fnv.ts';
import { appVersion } from '../../../../common/version.ts';
import { AccessMark } from './access-mark.ts';
import { enterCompany, followIds } from './company.ts';
import type { Link, RpcClient } from './rpc-client.ts';
import { fallBackFrom, tokenAccepted, tokenToTry } from './token.ts';

const handshakeMs = 10_000;
/** The runtime beats every 15 s. */
const silenceMs = 60_000;
const accessMark = new AccessMark();

export interface SocketLink extends Link {
  opened: Promise<void>;
  close(): void;
}

/** The web app's link: a WebSocket to the runtime that served the page. */
export async function openSocket(client: RpcClient): Promise<Link> {
  const token = tokenToTry();
  if (!token) throw new Error('no token');
  // A colleague is not told the PC's id; their token lasts, and stands in for it.
  return establish(client, connect(client, token), fnvKey(token));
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

function connect(client: RpcClient, usedToken: string): SocketLink {
  const socket = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/ws`);
  const send = (frame: object) => socket.send(JSON.stringify(frame));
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

  const opened = new Promise<void>((resolve) => {
    socket.onopen = () => {
      send({ protocol: 1, token: usedToken, client: 'pwa', deviceName: navigator.userAgent.slice(0, 80) });
      resolve();
    };
  });
  socket.onmessage = ({ data }) => {
    clearTimeout(silence);
    silence = setTimeout(close, silenceMs);
    tokenAccepted(usedToken);
    if (client.refused.value) accessMark.answered();
    client.refused.value = null;
    client.receiveFrame(String(data));
  };
  socket.onclose = ({ code }) => {
    const refusal = accessMark.closed(code, usedToken);
    if (refusal && !fallBackFrom(usedToken)) {
      client.refused.value = refusal;
      client.outdated.value = null;
    }
    close();
  };
  return { send, opened, closed, close };
}

/** Within one minor version, pages and runtimes understand each other. */
function isOlder(version: string, than: string): boolean {
  const minor = (text: string) => text.split('.', 2).join('.');
  return minor(version).localeCompare(minor(than), 'en', { numeric: true }) < 0;
}
