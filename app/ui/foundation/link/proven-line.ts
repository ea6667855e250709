import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import type { PageHello, PageWelcome } from '../../../../common/page-line.ts';
import { fnvKey } from '../../../../common/text/fnv.ts';
import { browserName } from '../browser-name.ts';
import { isAccessCode, type Refusal } from './access-mark.ts';
import { keepKey, type PageKey, pageKey, storedKey } from './page-key.ts';
import { newSecret, PageProof, publicKeyOf, type SealedLine } from './page-proof.ts';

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
export async function openProvenLine(
  shown: Pick<PageKey, 'secret'> & { runtime?: string; token?: string },
  hello: Omit<PageHello, 'client' | 'token'>,
): Promise<ProvenLine> {
  const proof = await PageProof.begin(shown.secret, shown.token);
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
    socket.onopen = () => socket.send(JSON.stringify(proof.greeting));
    socket.onclose = ({ code }) => fail(isAccessCode(code) ? new Refused(code) : new Error('socket closed'));
    socket.onmessage = async ({ data }) => {
      // One answer is judged, and nothing more is due before the hello.
      socket.onmessage = null;
      const answer = tryParseJson(String(data));
      const met = isPlainObject(answer) ? await proof.judge(answer, shown.runtime) : undefined;
      if (!met) return fail(new Refused());
      socket.onmessage = ({ data }) => {
        const welcome = data instanceof ArrayBuffer && tryParseJson(met.line.open(new Uint8Array(data)) ?? '');
        if (!isPlainObject(welcome)) return fail(new Error('no welcome'));
        clearTimeout(limit);
        resolve({ socket, ...met, welcome });
      };
      socket.send(met.line.seal(JSON.stringify({ client: 'pwa', token: shown.token, ...hello })));
    };
  });
}

/** Puts a new key in the place of a token, which neither side sends before the other has proved that it knows it. */
export async function changeToken(token: string): Promise<PageKey> {
  const before = storedKey()?.secret;
  const former = before && (await publicKeyOf(before));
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
      const { runtimeKey } = await openProvenLine({ secret, token }, { wish: 'keep', name: browserName(), former });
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
export async function whoseToken(token: string): Promise<PageWelcome> {
  return (await openProvenLine({ secret: newSecret(), token }, { wish: 'whose' })).welcome;
}

/**
 * The runtime was started anew and its new address opened: whoever took the port before may have this browser's key.
 * With the first use of the new one, the links of all tabs end, and open again by it.
 */
export async function renewKey(token: string): Promise<void> {
  const { secret, runtime } = await changeToken(token);
  (await openProvenLine({ secret, runtime }, {})).socket.close();
}

async function oneTab<Result>(work: () => Promise<Result>): Promise<Result> {
  return navigator.locks ? navigator.locks.request('ot.key', work) : work();
}
