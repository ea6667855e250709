import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import type { PageHello, PageWelcome } from '../../../../common/page-line.ts';
import { fnvKey } from '../../../../common/text/fnv.ts';
import { browserName } from '../browser-name.ts';
import { isAccessCode, type Refusal } from './access-mark.ts';
import { keepKey, type PageKey, pageKey, storedKey } from './page-key.ts';
import { newSecret, PageProof, type SealedLine } from './page-proof.ts';

const handshakeMs = 10_000;

/**
 * Without a code, whoever answers is not the runtime that this browser knows. The page then goes on as if nobody did, and
 * fetches no code from there to say more.
 */
export class Refused extends Error {
  constructor(readonly code?: Refusal) {
    super('refused');
  }
}

interface ProvenLine {
  socket: WebSocket;
  /** Seals what follows, unless the welcome says otherwise. */
  line: SealedLine;
  welcome: PageWelcome;
  runtimeKey: string;
}

export function socketAddress(): string {
  return `${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/ws`;
}

/** Says the hello once the other end has proved to be the runtime. */
export function openProvenLine(
  shown: Pick<PageKey, 'secret'> & { runtime?: string; token?: string },
  hello: Omit<PageHello, 'client' | 'token'>,
): Promise<ProvenLine> {
  const proof = new PageProof(shown.secret, shown.token);
  const socket = new WebSocket(socketAddress());
  socket.binaryType = 'arraybuffer';
  return new Promise((resolve, reject) => {
    const fail = (reason: Error) => {
      clearTimeout(limit);
      socket.onopen = socket.onmessage = socket.onclose = null;
      socket.close();
      reject(reason);
    };
    const limit = setTimeout(() => fail(new Error('no answer')), handshakeMs);
    let met: ReturnType<typeof proof.judge>;
    socket.onopen = () => socket.send(JSON.stringify(proof.greeting));
    socket.onclose = ({ code }) => fail(isAccessCode(code) ? new Refused(code) : new Error('socket closed'));
    socket.onmessage = ({ data }) => {
      if (met) {
        const welcome = data instanceof ArrayBuffer && tryParseJson(met.line.open(new Uint8Array(data)) ?? '');
        if (!isPlainObject(welcome)) return fail(new Error('no welcome'));
        clearTimeout(limit);
        return resolve({ socket, ...met, welcome });
      }
      const answer = tryParseJson(String(data));
      met = isPlainObject(answer) ? proof.judge(answer, shown.runtime) : undefined;
      if (!met) return fail(new Refused());
      socket.send(met.line.seal(JSON.stringify({ client: 'pwa', token: shown.token, ...hello })));
    };
  });
}

/** Puts a new key in the place of a token, which neither side sends before the other has proved that it knows it. */
export async function changeToken(token: string): Promise<PageKey> {
  const before = storedKey()?.secret;
  // Another tab may be quicker, and then the token is no more.
  const others = () => {
    const key = storedKey();
    return key && key.secret !== before ? key : undefined;
  };
  return oneTab(async () => {
    const known = others();
    if (known) return (pageKey.value = known);
    const secret = newSecret();
    try {
      const { runtimeKey } = await openProvenLine({ secret, token }, { wish: 'keep', name: browserName() });
      const key = { secret, runtime: runtimeKey, company: fnvKey(token) };
      keepKey(key, token);
      return key;
    } catch (error) {
      const later = others();
      if (!later) throw error;
      return (pageKey.value = later);
    }
  });
}

/** Whom a token signs in: nobody in particular for the owner. */
export async function personOfToken(token: string): Promise<PageWelcome['person']> {
  return (await openProvenLine({ secret: newSecret(), token }, { wish: 'whose' })).welcome.person;
}

async function oneTab<Result>(work: () => Promise<Result>): Promise<Result> {
  return navigator.locks ? navigator.locks.request('ot.key', work) : work();
}
