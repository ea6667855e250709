import x11, { type XClient, type XEvent } from 'x11';

type Listener = (event: XEvent) => void;

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** This process's own connection to the screen. */
export class Desk {
  readonly #atoms = new Map<string, number>();
  #isClosed = false;

  static async connect(display: string): Promise<Desk> {
    const found = await new Promise<Parameters<Parameters<typeof x11.createClient>[1]>[1]>((resolve, reject) =>
      x11.createClient({ display }, (error, value) => (error ? reject(error) : resolve(value))),
    );
    const screen = found.screen[0];
    if (!screen) throw new Error('This display has no screen.');
    return new Desk(found.client, screen.root, { first: found.min_keycode, last: found.max_keycode });
  }

  private constructor(
    readonly client: XClient,
    readonly root: number,
    readonly keys: { first: number; last: number },
  ) {
    // Each screen has its own numbers for names, and the package would share what it has learnt among all connections.
    client.atoms = { ...client.atoms };
    // A request for a window that has just closed fails here. Unheard, that would end the process.
    client.on('error', () => {});
  }

  /** Sends a request that has no answer. After the end there is nobody to hear it, and a late timer may still ask. */
  do(request: string, ...args: unknown[]): void {
    if (this.#isClosed) return;
    (this.client[request] as (...args: unknown[]) => void).apply(this.client, args);
  }

  ask<Value>(request: string, ...args: unknown[]): Promise<Value> {
    if (this.#isClosed) return Promise.reject(new Error('The connection to the screen is closed.'));
    return new Promise((resolve, reject) =>
      this.do(request, ...args, (error: Error | null, value: Value) => (error ? reject(error) : resolve(value))),
    );
  }

  /** When it comes back, the server has done all that was asked before. */
  async settled(): Promise<void> {
    await this.ask('GetInputFocus');
  }

  onEvent(listener: Listener): () => void {
    this.client.on('event', listener);
    return () => this.client.removeListener('event', listener);
  }

  /** The server has ended, or this connection was closed. */
  onGone(listener: () => void): void {
    this.client.stream.once('close', listener);
  }

  async atom(name: string): Promise<number> {
    const known = this.#atoms.get(name) ?? (await this.ask<number>('InternAtom', false, name));
    this.#atoms.set(name, known);
    return known;
  }

  async setProperty(window: number, name: string, type: string, values: string | number[]): Promise<void> {
    const [property, kind] = await Promise.all([this.atom(name), this.atom(type)]);
    const isText = typeof values === 'string';
    const data = isText ? Buffer.from(values) : Buffer.from(Uint32Array.from(values).buffer);
    this.do('ChangeProperty', 0, window, property, kind, isText ? 8 : 32, data);
  }

  async property(window: number, name: string): Promise<number[]> {
    const data = await this.#data(window, name);
    return Array.from({ length: data.length >> 2 }, (_, at) => data.readUInt32LE(at * 4));
  }

  async text(window: number, name: string): Promise<string> {
    return (await this.#data(window, name)).toString();
  }

  async placeOnScreen(window: number): Promise<{ x: number; y: number }> {
    const { destX, destY } = await this.ask<{ destX: number; destY: number }>(
      'TranslateCoordinates',
      window,
      this.root,
      0,
      0,
    );
    return { x: destX, y: destY };
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.client.close();
  }

  async #data(window: number, name: string): Promise<Buffer> {
    const { data } = await this.ask<{ data: Buffer }>('GetProperty', 0, window, await this.atom(name), 0, 0, 1024);
    return data;
  }
}
