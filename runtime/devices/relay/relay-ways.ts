// What meets at the meeting server: its tunnels, and who takes what arrives through them.
import type { PhoneTraffic } from '../../../common/devices/relay-state.ts';
import type { Device } from '../../../common/records/device.ts';
import type { LinkWire } from '../link/link-wire.ts';

/** A sealed way to one other device through the meeting server. */
export interface Tunnel extends LinkWire {
  /** Of the device at the other end. */
  readonly fingerprint: string;
}

/** Takes the links of phones, by whatever way they come. */
export interface PhoneDoor {
  /** One that this PC knows. */
  accept(wire: LinkWire, phone: Device): Promise<void>;
  /** One that dialled this PC itself. Gives its device id. */
  acceptDirect(wire: LinkWire): Promise<string>;
  /** One that signed rows may vouch for. */
  acceptUnknown(wire: LinkWire): Promise<void>;
  traffic(): Omit<PhoneTraffic, 'name'>[];
  onChange(listener: () => void): () => void;
  /** Ends the links of phones that may have none any more. */
  prune(): void;
}

/** Leads straight through both routers, once the two PCs have spoken over a tunnel. */
export interface DirectWays {
  /** Nothing where a dial would be in vain. */
  dial(fingerprint: string): Promise<LinkWire> | undefined;
  /** Gives the wire of a path that has opened. `offer` is the tunnel's first message. */
  answer(tunnel: Tunnel, offer: string): Promise<LinkWire>;
}
