// A program of somebody else: node outside-program.test-support.mjs URL HEADERS ATTACH <spoken.pcm >heard.pcm
// The port's frames go to stderr. It hangs up once it was answered.
import { buffer } from 'node:stream/consumers';
import { WebSocket } from 'ws';

const [url, headers, attach] = process.argv.slice(2);
const spoken = await buffer(process.stdin);
const socket = new WebSocket(url, { headers: JSON.parse(headers) });
let isAnswered = false;
socket.on('open', () => socket.send(attach));
socket.on('close', () => process.exit());
socket.on('unexpected-response', (_, { statusCode }) => {
  console.error(`{"t":"refused","status":${statusCode}}`);
  process.exit();
});
socket.on('message', (data, isBinary) => {
  if (isBinary) {
    process.stdout.write(data);
    return;
  }
  console.error(String(data));
  const { t, who } = JSON.parse(data);
  if (t === 'attached') for (let at = 0; at < spoken.length; at += 1920) socket.send(spoken.subarray(at, at + 1920));
  if (t !== 'speaking') return;
  if (isAnswered && who === null) socket.send('{"t":"end"}');
  isAnswered ||= who === 'voice';
});
