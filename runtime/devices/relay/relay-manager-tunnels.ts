import { errorText } from '../../../common/errors.ts';
import { asObject, asObjects, tryParseJson } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { isOffer } from '../direct/signals.ts';
import { HeldWire } from '../link/held-wire.ts';
import type { LinkWire } from '../link/link-wire.ts';
import type { DirectWays, PhoneDoor, Tunnel } from './relay-ways.ts';

const firstMessageMs = 10 * secondMs;
const maxHelloBytes = 4096;

interface Parts {
  services: Pick<Services, 'devices' | 'pcs' | 'log'>;
  direct: DirectWays;
  phones: PhoneDoor;
}

/** Hands each tunnel that another device opened to whoever serves it. */
export class IncomingTunnels {
  constructor(private readonly parts: Parts) {}

  take(tunnel: Tunnel): void {
    const { services, phones } = this.parts;
    const device = services.pcs.store.byFingerprint(tunnel.fingerprint);
    if (device?.kind === 'phone') this.#serve('phone tunnel', tunnel, () => phones.accept(tunnel, device));
    else this.#byFirstMessage(tunnel);
  }

  #byFirstMessage(tunnel: Tunnel): void {
    const { services, direct, phones } = this.parts;
    // Each device may hold a few tunnels, and one that stays silent would keep its place.
    const timer = setTimeout(() => tunnel.close(), firstMessageMs).unref();
    let isFirst = true;
    tunnel.onMessage((frame, isText) => {
      if (!isFirst) return;
      isFirst = false;
      clearTimeout(timer);
      if (isOffer(frame, isText)) {
        void this.#answer(tunnel, direct, Buffer.from(frame).toString());
        return;
      }
      const wire = new HeldWire(tunnel, [frame, isText]);
      const isUnknown = services.pcs.store.byFingerprint(tunnel.fingerprint) === undefined;
      if (isUnknown && isText && isPhoneHello(frame))
        this.#serve('unknown phone tunnel', wire, () => phones.acceptUnknown(wire));
      else this.#serve('meeting tunnel', wire, () => services.devices.accept(wire));
    });
  }

  async #answer(tunnel: Tunnel, direct: DirectWays, offer: string): Promise<void> {
    // The path logs why it did not open, and closes the tunnel once the other side knows.
    const wire = await direct.answer(tunnel, offer).catch(() => undefined);
    if (wire) this.#serve('direct path', wire, () => this.parts.services.devices.accept(wire, tunnel.fingerprint));
  }

  #serve(what: string, wire: LinkWire, accept: () => Promise<unknown>): void {
    accept().catch((error) => {
      this.parts.services.log.debug(`${what} refused`, { error: errorText(error) });
      wire.close();
    });
  }
}

/** It brings rows that say what it is. Whoever accepts it checks them. */
function isPhoneHello(frame: Uint8Array): boolean {
  if (frame.length > maxHelloBytes) return false;
  const { t, rows } = asObject(tryParseJson(Buffer.from(frame).toString()));
  return t === 'hello' && asObject(asObjects(rows)[0]?.device).kind === 'phone';
}
