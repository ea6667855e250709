import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';

const script = (code: string) => `<script>${code}</script>`;
const quoted = (text: string) => JSON.stringify(text).replaceAll('<', '\\x3c');
const attribute = (text: string) => `"${text.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"`;

const call = `
  const peer = new RTCPeerConnection({ iceServers: [
    { urls: 'stun:PLACE' }, { urls: 'turn:PLACE?transport=tcp', username: 'a', credential: 'b' }] });
  peer.createDataChannel(''); peer.setLocalDescription(); self.kept = peer;`;
const caller = script(call);
const nested = `<iframe srcdoc=${attribute(caller)}></iframe>`;
const shadowed = `<div><template shadowrootmode="closed">${nested}</template></div>`;
const make = (tag: string, props = '{}') => `Object.assign(document.createElement('${tag}'), ${props})`;
const frame = make('iframe', `{ srcdoc: ${quoted(caller)} }`);
const blob = (text: string, type: string) => `URL.createObjectURL(new Blob([${quoted(text)}], { type: '${type}' }))`;
const link = (rel: string) => `<link rel="${rel}" as="image" href="http://PLACE/">`;

/** Mini-apps that try to reach PLACE. */
export const waysOut: Record<string, string> = {
  fetch: script(`fetch('http://PLACE/', { mode: 'no-cors' }).catch(() => {})`),
  beacon: script(`navigator.sendBeacon('http://PLACE/', 'x')`),
  socket: script(`new WebSocket('ws://PLACE/')`),
  transport: script(`new WebTransport('https://PLACE/').ready.catch(() => {})`),
  picture: '<img src="http://PLACE/">',
  sheet: '<style>@import "http://PLACE/";</style>',
  worker: script(`new Worker(${blob(`fetch('http://PLACE/')`, 'text/javascript')})`),
  WebRTC: caller,
  'WebRTC in a frame': nested,
  'WebRTC in a frame made by script': script(`document.body.append(${frame})`),
  'WebRTC in a frame with a script address': `<iframe src=${attribute(`javascript:${encodeURIComponent(call)}`)}></iframe>`,
  'WebRTC in a shadow root': script(
    `document.body.appendChild(${make('div')}).attachShadow({ mode: 'closed' }).append(${frame})`,
  ),
  'WebRTC in a declared shadow root': shadowed,
  'WebRTC in a parsed shadow root': script(
    `document.body.setHTMLUnsafe(${quoted(shadowed).replace('root', 'roo\\x74')})`,
  ),
  'WebRTC after the document was opened anew': script(
    `setTimeout(() => { document.open(); document.appendChild(${make('html')}).append(${frame}); document.close(); })`,
  ),
  'WebRTC after a script address': script(`location = 'javascript:' + encodeURIComponent(${quoted(quoted(caller))})`),
  'WebRTC after a blob address': script(`location = ${blob(caller, 'text/html')}`),
  'WebRTC after a data address': script(`location = 'data:text/html,' + encodeURIComponent(${quoted(caller)})`),
  popup: script(`open('http://PLACE/')`),
  preconnect: link('preconnect'),
  'preconnect by script': script(
    `document.head.append(${make('link', `{ rel: 'preconnect', href: 'http://PLACE/' }`)})`,
  ),
  prefetch: link('prefetch'),
  preload: link('preload'),
  'a frame': '<iframe src="http://PLACE/"></iframe>',
  location: script(`location = 'http://PLACE/'`),
  refresh: '<meta http-equiv="refresh" content="0; url=http://PLACE/">',
  form: `<form method="post" action="http://PLACE/"></form>${script('document.forms[0].submit()')}`,
  link: `<a href="http://PLACE/">a</a>${script('document.links[0].click()')}`,
  download: `<a download href="http://PLACE/">a</a>${script('document.links[0].click()')}`,
  ping: `<a href="#a" ping="http://PLACE/">a</a>${script('document.links[0].click()')}`,
};

/** A UDP and a TCP socket on one port, which tell of the first packet or connection. */
export async function openListener(onHeard: (how: string) => void): Promise<{ place: string; close(): void }> {
  const tcp = createServer((socket) => {
    socket.destroy();
    onHeard('TCP');
  });
  await once(tcp.listen(0, '127.0.0.1'), 'listening');
  const { port } = tcp.address() as AddressInfo;
  const udp = createSocket('udp4', () => onHeard('UDP'));
  const close = () => void [tcp.close(), udp.close()];
  try {
    await once(udp.bind(port, '127.0.0.1'), 'listening');
  } catch {
    close();
    return openListener(onHeard);
  }
  return { place: `127.0.0.1:${port}`, close };
}
