import { errorText, OstrelError } from '../../../common/errors.ts';
import type { CallerScope, RpcFrame } from '../../../common/rpc.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { RpcConnection } from './rpc-connection.ts';

const callerGone = new OstrelError('cancelled', 'Cancelled.');

/** A client's connection with what the hub keeps for it. */
export class AttachedClient {
  readonly topics = new Set<string>();
  inFlight = 0;
  /** A colleague's rights when they connected; the connection ends when they change. */
  rights?: string;
  /** The pages of agents that the same window shows. */
  pages?: AttachedClient;
  closed = false;
  /** Made for whoever asks for its signal: most calls end without. */
  #abort?: AbortController;

  constructor(
    private readonly connection: Pick<RpcConnection, 'send' | 'close'>,
    readonly scope: CallerScope,
    private readonly log: Log,
    private readonly onDetached: () => void,
  ) {}

  get signal(): AbortSignal {
    this.#abort ??= new AbortController();
    if (this.closed) this.#abort.abort(callerGone);
    return this.#abort.signal;
  }

  send(frame: RpcFrame, isLongList?: boolean): void {
    if (this.closed) return;
    try {
      this.connection.send(frame, isLongList);
    } catch (error) {
      this.log.debug('rpc send failed, closing connection', { error: errorText(error) });
      this.drop();
    }
  }

  detach(): void {
    if (this.closed) return;
    this.closed = true;
    this.#abort?.abort(callerGone);
    this.topics.clear();
    this.onDetached();
  }

  /** Detaches, and closes the transport too. */
  drop(): void {
    if (this.closed) return;
    this.detach();
    try {
      this.connection.close();
    } catch (error) {
      this.log.debug('rpc close failed', { error: errorText(error) });
    }
  }
}
