// What we use of the package, which has no types of its own.
declare module 'x11' {
  export type Answer<Value> = (error: Error | null, value: Value) => void;

  export interface XEvent {
    name: string;
    wid: number;
    wid1?: number;
    parent?: number;
    overrideRedirect?: boolean;
    width: number;
    height: number;
    x: number;
    y: number;
    rootx: number;
    rooty: number;
    /** Of a press of the mouse, which of its buttons. */
    keycode: number;
    /** Of the server's own clock. */
    time: number;
    buttons: number;
    /** Of a program that pastes, and what it asks for. */
    requestor: number;
    selection: number;
    target: number;
    property: number;
    /** Of an event that tells of the focus. */
    mode?: number;
    detail?: number;
    message_type?: number;
    /** Of a property that has changed. */
    atom?: number;
    /** Of an event that tells of a device, whatever window it is for. */
    evtype?: number;
    sourceId?: number;
    /** Of a selection that has changed hands. */
    owner?: number;
    data: number[];
  }

  export interface XClient {
    atoms: Record<string, number>;
    stream: { once(event: 'close', listener: () => void): void };
    AllocID(): number;
    on(event: 'event', listener: (event: XEvent) => void): void;
    on(event: 'error', listener: (error: Error & { error?: number; majorOpcode?: number }) => void): void;
    removeListener(event: string, listener: unknown): void;
    close(done?: () => void): void;
    /** Every request, by the name that the protocol gives it. */
    [request: string]: unknown;
  }

  interface Display {
    client: XClient;
    screen: { root: number; pixel_width: number; pixel_height: number }[];
    min_keycode: number;
    max_keycode: number;
  }

  const x11: {
    eventMask: Record<
      | 'StructureNotify'
      | 'SubstructureNotify'
      | 'ButtonPress'
      | 'ButtonRelease'
      | 'Button1Motion'
      | 'FocusChange'
      | 'PropertyChange',
      number
    >;
    createClient(options: { display?: string }, done: Answer<Display>): void;
  };
  export default x11;
}
