/** A connection to an app failed. Its message is written for the person. */
export class McpTransportError extends Error {
  override readonly name: string = 'McpTransportError';
  /** The request may have reached the app, which may have acted on it. */
  readonly sent: boolean;
  readonly refused: boolean;

  constructor(message: string, { sent = false, refused = false, ...options }: TransportErrorOptions = {}) {
    super(message, options);
    this.sent = sent;
    this.refused = refused;
  }
}

interface TransportErrorOptions extends ErrorOptions {
  sent?: boolean;
  /** The other side refused the connection. */
  refused?: boolean;
}

/** The JSON-RPC error in the body of a failed HTTP answer. */
export interface RpcFault {
  code: number;
  data?: unknown;
}

export class HttpStatusError extends McpTransportError {
  override readonly name = 'HttpStatusError';
  readonly rpc?: RpcFault;

  constructor(
    readonly status: number,
    { rpc, sent }: { rpc?: RpcFault; sent?: boolean } = {},
  ) {
    super(`The app answered with HTTP ${status}.`, { sent });
    this.rpc = rpc;
  }
}

export class McpTimeout extends McpTransportError {
  override readonly name = 'McpTimeout';

  constructor(message = 'The app did not answer in time.', options?: { sent?: boolean }) {
    super(message, options);
  }
}

export class McpVersionUnsupported extends McpTransportError {
  override readonly name = 'McpVersionUnsupported';

  constructor() {
    super('The app uses an MCP version this app does not support.');
  }
}

/** An app answered `initialize` although it speaks the stateless protocol. */
export class ModernAnswer extends McpTransportError {
  override readonly name = 'ModernAnswer';

  constructor() {
    super('The app answered with a stateless MCP version.');
  }
}

/** The app understood the request and answered with a JSON-RPC error. */
export class McpProtocolError extends Error {
  override readonly name = 'McpProtocolError';

  constructor(
    readonly code: number,
    message: string,
    readonly data?: unknown,
  ) {
    super(message);
  }
}

/** Never leaves the client, which renews the session instead. */
export class SessionExpired extends Error {
  override readonly name = 'SessionExpired';

  constructor() {
    super('The app ended the session.');
  }
}

interface AuthDemand {
  resourceMetadata?: string;
  scope?: string;
  error?: string;
}

/** The app asks for a sign-in (401) or for more access than was granted (403). */
export class McpAuthRequired extends Error {
  override readonly name = 'McpAuthRequired';
  readonly resourceMetadata?: string;
  readonly scope?: string;
  readonly error?: string;

  constructor(
    readonly status: 401 | 403,
    { resourceMetadata, scope, error }: AuthDemand = {},
  ) {
    super(status === 403 ? 'The app needs more access.' : 'The app needs a sign-in.');
    this.resourceMetadata = resourceMetadata;
    this.scope = scope;
    this.error = error;
  }
}

export class OAuthUnsupported extends Error {
  override readonly name = 'OAuthUnsupported';

  constructor(message = 'This app does not allow a sign-in from here – use a token instead.') {
    super(message);
  }
}
