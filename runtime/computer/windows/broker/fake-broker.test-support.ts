import { createDecipheriv, randomBytes } from 'node:crypto';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { onTestFinished } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import type { BrokerAddress } from './broker-connection.ts';
import { derive } from './broker-keys.ts';

interface Request {
  id: number;
  op: string;
  args: Record<string, unknown>;
}

export interface FakeBroker extends BrokerAddress {
  /** What came through the pipe, as it stood there. */
  lines: string[];
  /** The requests, with their secrets unsealed. */
  requests: Request[];
}

/** The desktop broker at the end of a pipe. `answer` gives a result, or throws `{ code, message }`. */
export async function fakeBroker(
  answer: (request: Request) => unknown = () => ({}),
  { greeting = {}, proof = (right: Buffer) => right }: { greeting?: object; proof?(right: Buffer): Buffer } = {},
): Promise<FakeBroker> {
  const broker: FakeBroker = { pipe: join(tempFolder(), 'pipe'), key: randomBytes(32), lines: [], requests: [] };
  const server = createServer((socket) => void serve(socket).catch(() => socket.destroy()));
  onTestFinished(() => void server.close());
  await new Promise<void>((resolve) => server.listen(broker.pipe, resolve));
  return broker;

  async function serve(socket: Socket) {
    const say = (line: object) => socket.write(`${JSON.stringify(line)}\n`);
    const nonce = randomBytes(16);
    say({ broker: 1, nonce: nonce.toString('base64'), ...greeting });
    let session: Buffer | undefined;
    for await (const line of createInterface({ input: socket })) {
      broker.lines.push(line);
      const said = JSON.parse(line);
      if (!session) {
        const nonces = { broker: nonce, runtime: Buffer.from(said.nonce, 'base64') };
        if (derive('hello', broker.key, nonces).toString('base64') !== said.hello) throw new Error('no key');
        session = derive('session', broker.key, nonces);
        say({ proof: proof(derive('proof', broker.key, nonces)).toString('base64') });
        say({ ready: true, protocol: 4, dpiAware: true });
        continue;
      }
      const request = unsealed(said, session);
      broker.requests.push(request);
      try {
        say({ id: request.id, ok: true, result: answer(request), desktop: 'Winlogon' });
      } catch (error) {
        say({ id: request.id, ok: false, error });
      }
    }
  }
}

function unsealed({ id, op, args }: Request, session: Buffer): Request {
  const { sealed, ...rest } = args;
  if (typeof sealed !== 'string') return { id, op, args };
  const bytes = Buffer.from(sealed, 'base64');
  const decipher = createDecipheriv('aes-256-gcm', session, bytes.subarray(0, 12));
  decipher.setAAD(Buffer.from(`${id}:${op}`)).setAuthTag(bytes.subarray(12, 28));
  const secret = Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString();
  return { id, op, args: { ...rest, secret } };
}
