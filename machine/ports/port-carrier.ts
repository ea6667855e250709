import type { Port } from '../../common/desktop/port.ts';
import { portPair } from '../../common/desktop/port-pair.ts';
import { isPlainObject } from '../../common/json.ts';

type Carried = { message: unknown; port?: number } | { port: number; said: unknown } | { ended: number };

/**
 * Carries messages and, with a message, ports between a process and its child, whose channel takes no ports. Only the
 * parent sends ports.
 */
export class PortCarrier {
  readonly #ports = new Map<number, Port>();
  #lastNumber = 0;

  constructor(private readonly send: (carried: Carried) => void) {}

  post(message: unknown, port?: Port): void {
    if (!port) {
      this.send({ message });
      return;
    }
    const number = ++this.#lastNumber;
    this.send({ message, port: number });
    this.#carry(number, port);
  }

  receive(carried: unknown, listener: (message: unknown, port?: Port) => void): void {
    if (!isPlainObject(carried)) return;
    const { port, ended } = carried;
    if ('said' in carried) this.#ports.get(Number(port))?.post(carried.said);
    else if (typeof ended === 'number') this.#end(ended);
    else if (typeof port !== 'number') listener(carried.message);
    else {
      const [mine, given] = portPair();
      this.#carry(port, mine);
      listener(carried.message, given);
    }
  }

  /** The other process is gone. */
  close(): void {
    for (const number of [...this.#ports.keys()]) this.#end(number);
  }

  #carry(number: number, port: Port): void {
    this.#ports.set(number, port);
    port.onMessage((said) => this.send({ port: number, said }));
    port.onClose(() => {
      if (this.#ports.delete(number)) this.send({ ended: number });
    });
  }

  #end(number: number): void {
    const port = this.#ports.get(number);
    this.#ports.delete(number);
    port?.close();
  }
}
