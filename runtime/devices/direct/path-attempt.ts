import { secondMs } from '../../../common/time/durations.ts';
import { HeldWire } from '../link/held-wire.ts';
import type { LinkWire } from '../link/link-wire.ts';
import type { Tunnel } from '../relay/relay-ways.ts';
import { type DataChannel, FramedChannel } from './framed-channel.ts';
import type { Health, PeerConnection } from './peer-connection.ts';

const shakenMs = 5 * secondMs;
const lostCode = 1006;

/** One try to open a path. It ends in an open wire, or in an outcome that says why not. */
export class PathAttempt {
  readonly opened: Promise<LinkWire>;
  #connection?: PeerConnection;
  #wire?: FramedChannel;
  #isOver = false;
  #shaken?: NodeJS.Timeout;
  #resolve!: (wire: LinkWire) => void;
  #reject!: (error: Error) => void;
  readonly #timer: NodeJS.Timeout;

  /** `ended` runs once, when nothing of it is left. */
  constructor(
    private readonly tunnel: Tunnel,
    limitMs: number,
    private readonly ended: () => void,
  ) {
    this.opened = new Promise((resolve, reject) => {
      this.#resolve = resolve;
      this.#reject = reject;
    });
    this.#timer = setTimeout(() => this.fail('timeout'), limitMs).unref();
  }

  get hasOpened(): boolean {
    return this.#wire !== undefined;
  }

  route(): ReturnType<PeerConnection['route']> | undefined {
    return this.#connection?.route();
  }

  /** The connection ends with the attempt, even when that has failed while it was made. */
  use(connection: PeerConnection): void {
    this.#connection = connection;
    if (this.#isOver) void connection.end();
    else connection.onHealth((health) => this.#feel(health));
  }

  carry(channel: DataChannel & { readyState: string; onopen?: (() => void) | null }): void {
    const wire = new FramedChannel(channel);
    // Some dial and speak at once.
    const held = new HeldWire(wire);
    wire.onClose(() => (this.#wire ? this.#end() : this.fail('failed')));
    const open = () => {
      if (this.#isOver) return;
      this.#wire = wire;
      clearTimeout(this.#timer);
      this.tunnel.close();
      this.#resolve(held);
    };
    if (channel.readyState === 'open') open();
    else channel.onopen = open;
  }

  /** After the channel has opened, its wire closes instead. */
  fail(outcome: string): void {
    if (this.#wire) this.#wire.close(lostCode, outcome);
    else if (!this.#isOver) {
      this.#end();
      this.tunnel.close();
      this.#reject(new Error(outcome));
    }
  }

  #feel(health: Health): void {
    clearTimeout(this.#shaken);
    if (health === 'lost') this.fail('failed');
    else if (health === 'shaken') this.#shaken = setTimeout(() => this.fail('failed'), shakenMs).unref();
  }

  #end(): void {
    if (this.#isOver) return;
    this.#isOver = true;
    clearTimeout(this.#timer);
    clearTimeout(this.#shaken);
    void this.#connection?.end();
    this.ended();
  }
}
