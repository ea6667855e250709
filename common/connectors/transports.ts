interface TransportTraits {
  /** The file in the folder `connectors` that names it. */
  file: 'mcp' | 'mail';
  /** Its tools read and send letters, which have ids, senders and files of their own. */
  letters: boolean;
  /** What comes in there wakes an agent: it stays connected, and strangers speak to agents by it. */
  wakes: boolean;
  /** A password in its entry lets it in, and is tried again by itself. Others have a key or a sign-in page. */
  password: boolean;
  /** Most often it is called by its address, so texts say what it is. */
  namedByAddress: boolean;
}

/** What is asked of a connected app by the way in which it is connected: a remote MCP server, a local program, a mailbox. */
export const transports = {
  http: { file: 'mcp', letters: false, wakes: false, password: false, namedByAddress: false },
  stdio: { file: 'mcp', letters: false, wakes: false, password: false, namedByAddress: false },
  mail: { file: 'mail', letters: true, wakes: true, password: true, namedByAddress: true },
} as const satisfies Record<string, TransportTraits>;

export type ConnectorTransport = keyof typeof transports;

/** Also how texts name the files in which the apps stand. */
export type ConnectorFileKind = TransportTraits['file'];

type Trait = {
  [Name in keyof TransportTraits]: TransportTraits[Name] extends boolean ? Name : never;
}[keyof TransportTraits];

type TransportWith<Name extends Trait> = {
  [Transport in ConnectorTransport]: (typeof transports)[Transport][Name] extends true ? Transport : never;
}[ConnectorTransport];

/** Whoever goes on with its own fields is asked by the types about each transport of which this holds. */
export function connectorHas<App extends { transport: ConnectorTransport }, Name extends Trait>(
  app: App | undefined,
  trait: Name,
): app is Extract<App, { transport: TransportWith<Name> }> {
  return app !== undefined && transports[app.transport][trait];
}
