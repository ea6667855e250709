import { randomBytes } from 'node:crypto';
import { connect, type Socket } from 'node:net';
import { PassThrough, Writable } from 'node:stream';
import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import { LineSplitter } from '../../../../common/text/line-splitter.ts';
import type { Log } from '../../../../machine/log/log.ts';
import type { HelperChild } from '../../helper/helper-process.ts';
import { derive, isProof, nonceBytes, sealRequest } from './broker-keys.ts';

export interface BrokerAddress {
  /** The named pipe. */
  pipe: string;
  /** Never logged, never sent. */
  key: Buffer;
}

interface Watcher {
  log: Log;
  /** Both sides have proved the key. */
  proved(): void;
  /** Which of Windows' desktops gets the input now. */
  sees(desktop: string): void;
}

/** Before both sides have proved the key. */
const longestGreeting = 4096;
const longestLine = 32 * 1024 * 1024;
const knownDesktops = /^(default|winlogon|screen-saver)$/i;
let connections = 0;

/** The broker as a helper that runs already. Nothing but a greeting goes through before both sides proved the key. */
export function connectToBroker({ pipe, key }: BrokerAddress, { log, proved, sees }: Watcher): HelperChild {
  const id = ++connections;
  const socket = connect(pipe).setEncoding('utf8');
  const lines = new LineSplitter();
  const stdout = new PassThrough();
  const nonces = { broker: Buffer.alloc(0), runtime: randomBytes(nonceBytes) };
  let sessionKey: Buffer | undefined;
  let lastDesktop = '';

  const refuse = (reason: string) => {
    log.warn('desktop broker refused', { id, reason });
    socket.destroy();
  };
  const greet = (line: string) => {
    const { broker, nonce } = asObject(tryParseJson(line));
    nonces.broker = Buffer.from(asText(nonce), 'base64');
    if (broker !== 1 || nonces.broker.length !== nonceBytes) return refuse('no broker greeting');
    const hello = derive('hello', key, nonces).toString('base64');
    return socket.write(`${JSON.stringify({ hello, nonce: nonces.runtime.toString('base64') })}\n`);
  };
  const prove = (line: string) => {
    const proof = Buffer.from(asText(asObject(tryParseJson(line)).proof), 'base64');
    if (!isProof(proof, derive('proof', key, nonces))) {
      refuse('the broker did not prove the installation key');
      return false;
    }
    sessionKey = derive('session', key, nonces);
    log.info('desktop broker authenticated', { id });
    proved();
    return true;
  };
  const receive = (line: string) => {
    if (nonces.broker.length === 0) {
      greet(line);
      return;
    }
    if (!sessionKey && !prove(line)) return;
    const desktop = /"desktop":"([^"]{1,60})"/.exec(line.slice(-100))?.[1];
    if (desktop) {
      sees(desktop);
      if (desktop !== lastDesktop) {
        log.info('desktop broker observed', { id, desktop: knownDesktops.test(desktop) ? desktop : 'other' });
      }
      lastDesktop = desktop;
    }
    stdout.write(`${line}\n`);
  };

  socket.on('data', (text: string) => {
    for (const line of lines.take(text)) if (line.trim() && !socket.destroyed) receive(line);
    if (lines.unfinished.length > (sessionKey ? longestLine : longestGreeting)) refuse('a line without end');
  });
  socket.on('error', (error) => log.debug('desktop broker pipe error', { id, error: error.message }));
  const exited = new Promise<number>((resolve) => {
    socket.once('close', () => {
      log.info('desktop broker disconnected', { id, authenticated: sessionKey !== undefined });
      stdout.end();
      resolve(sessionKey ? 0 : 1);
    });
  });
  const release = async () => {
    socket.destroy();
    await exited;
  };
  return { child: { stdin: sealingInput(socket, () => sessionKey), stdout, stderr: null }, exited, release };
}

function sealingInput(socket: Socket, sessionKey: () => Buffer | undefined): Writable {
  const input = new Writable({
    decodeStrings: false,
    write(chunk: string | Buffer, _encoding, done) {
      const key = sessionKey();
      if (!key) return done(new Error('The desktop broker is not ready.'));
      const requests = String(chunk)
        .split('\n')
        .filter((line) => line.trim());
      socket.write(requests.map((line) => `${sealRequest(line, key)}\n`).join(''), done);
      return;
    },
  });
  // A failed write ends the call; it must not end the runtime.
  return input.on('error', () => {});
}
