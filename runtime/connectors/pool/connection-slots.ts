import { raceAbort } from '../../../common/race-abort.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import type { AppConnection } from '../mcp/app-connection.ts';
import { McpTransportError } from '../mcp/mcp-errors.ts';

interface SlotOptions {
  /** The signal aborts when the connection is no longer wanted. */
  open(connector: Connector, lifetime: AbortSignal): Promise<AppConnection>;
  onToolsChanged(id: string): void;
  timers: Timers;
  /** How long a local program runs without being used. */
  idleMs?: number;
  log: Log;
}

interface Slot {
  id: string;
  transport: Connector['transport'];
  uses: number;
  lifetime: AbortController;
  connection?: AppConnection;
  opening?: Promise<AppConnection>;
  unsubscribe?(): void;
  idleTimer?: unknown;
}

const farewellMs = 2 * secondMs;

/** At most one open connection for each connector, shared by all who use it at the same time. */
export class ConnectionSlots {
  readonly #slots = new Map<string, Slot>();
  /** Taken out of use, and open until their last use ends. */
  readonly #retired = new Set<Slot>();
  #isClosed = false;

  constructor(private readonly options: SlotOptions) {}

  /** Opens the connection when there is none. */
  async use<Result>(connector: Connector, work: (connection: AppConnection) => Promise<Result>): Promise<Result> {
    if (this.#isClosed) throw new McpTransportError('The connections are closed.');
    const slot = this.#slotOf(connector);
    slot.uses++;
    this.#stopIdleTimer(slot);
    try {
      return await work(slot.connection ?? (await this.#open(connector, slot)));
    } finally {
      slot.uses--;
      this.#rest(slot);
    }
  }

  /** Ends the connection at once, with whatever runs on it. */
  close(id: string): void {
    const slot = this.#take(id);
    if (slot) this.#shut(slot);
  }

  /** What runs on the connection may finish; the next use opens another one. */
  retire(id: string): void {
    const slot = this.#take(id);
    if (slot && slot.uses > 0) this.#retired.add(slot);
    else if (slot) this.#shut(slot);
  }

  /** Gives the apps a moment to end in their own way. */
  async closeAll(): Promise<void> {
    this.#isClosed = true;
    const slots = [...this.#slots.values(), ...this.#retired];
    this.#slots.clear();
    await waitAtMost(farewellMs, Promise.all(slots.map((slot) => this.#shut(slot))));
  }

  #slotOf({ id, transport }: Connector): Slot {
    if (this.#slots.get(id)?.connection?.isGone) this.retire(id);
    const slot = this.#slots.get(id) ?? { id, transport, uses: 0, lifetime: new AbortController() };
    this.#slots.set(id, slot);
    return slot;
  }

  #take(id: string): Slot | undefined {
    const slot = this.#slots.get(id);
    this.#slots.delete(id);
    if (slot) this.#stopIdleTimer(slot);
    return slot;
  }

  /** One opening serves all who wait for it. */
  #open(connector: Connector, slot: Slot): Promise<AppConnection> {
    const { signal } = slot.lifetime;
    const { open, log } = this.options;
    if (!slot.opening && slot.transport === 'stdio') log.info('connector server starts', { appId: slot.id });
    slot.opening ??= open(connector, signal)
      .then(async (connection) => {
        if (signal.aborted) {
          await connection.close();
          throw signal.reason;
        }
        slot.connection = connection;
        slot.unsubscribe = connection.onToolsChanged(() => {
          if (this.#slots.get(slot.id) === slot) this.options.onToolsChanged(slot.id);
        });
        return connection;
      })
      .finally(() => {
        slot.opening = undefined;
      });
    return raceAbort(signal, slot.opening);
  }

  /** After a use. */
  #rest(slot: Slot): void {
    if (slot.uses > 0) return;
    if (this.#retired.has(slot)) this.#shut(slot);
    else if (this.#slots.get(slot.id) !== slot) return;
    else if (!slot.connection) this.#slots.delete(slot.id);
    else if (slot.transport === 'stdio') this.#startIdleTimer(slot);
  }

  #startIdleTimer(slot: Slot): void {
    const { timers, idleMs = 10 * minuteMs, log } = this.options;
    slot.idleTimer = timers.set(() => {
      log.info('connector server stops after idle time', { appId: slot.id });
      this.close(slot.id);
    }, idleMs);
  }

  #stopIdleTimer(slot: Slot): void {
    this.options.timers.clear(slot.idleTimer);
    slot.idleTimer = undefined;
  }

  async #shut(slot: Slot): Promise<void> {
    this.#retired.delete(slot);
    slot.unsubscribe?.();
    // Only the first close can be waited for, and the abort closes the connection too.
    const closed = slot.connection?.close().catch(() => {});
    slot.lifetime.abort(new McpTransportError('The connection was closed.'));
    await closed;
  }
}
