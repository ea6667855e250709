import type { Port } from '../../../common/desktop/port.ts';
import type { FromRuntime, ToRuntime } from '../../../common/desktop/port-messages.ts';
import type { RuntimeChild } from '../shell.ts';

/** A runtime that does what the test says: it is up after `ready`, and gone after `end`. */
export class FakeRuntimeChild implements RuntimeChild {
  readonly heard: ToRuntime[] = [];
  readonly ports: Port[] = [];
  killed = false;
  say: (message: FromRuntime) => void = () => {};
  end: (code: number | null) => void = () => {};

  post(message: unknown, port?: Port): void {
    this.heard.push(message as ToRuntime);
    if (port) this.ports.push(port);
  }

  onMessage(listener: (message: unknown) => void): void {
    this.say = listener;
  }

  onExit(listener: (code: number | null) => void): void {
    this.end = listener;
  }

  kill(): void {
    this.killed = true;
    this.end(null);
  }

  ready(token = 'otl_launch-token'): void {
    this.say({ type: 'ready', token, protocol: 1 });
  }

  types(): string[] {
    return this.heard.map(({ type }) => type);
  }
}
