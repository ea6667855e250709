import { once } from 'node:events';
import { WebSocket } from 'ws';
import { errorText } from '../../../common/errors.ts';
import { asObject, asText, tryParseJson } from '../../../common/json.ts';
import type { Environment } from '../../outside/addresses.ts';
import { otVariables } from '../variables.ts';

/** The port takes 64 KB at a time, and only whole samples. */
const pieceBytes = 32 * 1024;

/** Speaks what comes from standard input in the chat's call, and writes what it hears, until the call ends. */
export async function pipeCall(env: Environment, chatId: string): Promise<void> {
  const address = env[otVariables.audioPort];
  if (!address)
    throw new Error(
      `Set ${otVariables.audioPort} to the Audio Port's address with its token: ws://127.0.0.1:…/calls/audio?token=… Settings › Calls has both.`,
    );
  const socket = new WebSocket(address);
  socket.on('open', () => socket.send(JSON.stringify({ t: 'attach', chatId, source: 'person' })));
  socket.on('message', (data: Buffer, isBinary) => {
    if (isBinary) {
      process.stdout.write(data);
      return;
    }
    const { t, message, reason } = asObject(tryParseJson(data.toString()));
    if (t === 'attached') void speak(socket);
    if (t === 'error' || t === 'ended') console.error(asText(message) || asText(reason) || 'The call has ended.');
    if (t === 'error') process.exitCode = 1;
  });
  // Whoever plays the sound has closed.
  process.stdout.on('error', () => socket.close());
  await once(socket, 'close').catch((error) => {
    throw new Error(`The Audio Port could not be reached: ${errorText(error)}`);
  });
  process.stdin.destroy();
}

async function speak(socket: WebSocket): Promise<void> {
  let rest: Buffer = Buffer.alloc(0);
  for await (const chunk of process.stdin) {
    const sound = Buffer.concat([rest, chunk]);
    const whole = sound.length - (sound.length % 2);
    for (let at = 0; at < whole; at += pieceBytes) socket.send(sound.subarray(at, Math.min(at + pieceBytes, whole)));
    rest = sound.subarray(whole);
  }
}
