// How a page of the web app and the runtime meet. The page sends a `PageGreeting` and the runtime a `RuntimeGreeting`;
// from then on both have keys that only they can have, and the page says in a sealed `PageHello` what it wants.

export const pageLineLabel = 'ot-page-v1';
export const gzipMark = 0x1f;

export interface PageGreeting {
  /** The page's lasting key, and one for this line. */
  key: string;
  eph: string;
  /** The hash of a token's hash: the page has a token, and no key that the runtime knows. */
  mark?: string;
}

export interface RuntimeGreeting {
  key: string;
  eph: string;
  /** An empty frame, sealed. */
  proof: string;
}

export interface PageHello {
  client: 'pwa';
  /** With the token that was marked: what is to become of it. To "keep" it puts the page's key in its place. */
  token?: string;
  wish?: 'keep' | 'whose';
  /** The browser's name, for the list of devices. */
  name?: string;
  /** The browser's key until now. With the token of a new start, the new one takes its place. */
  former?: string;
  /** Asks for frames that are not sealed: the page was loaded from this port of 127.0.0.1. */
  port?: number;
  /** It reads gzipped frames too. Those begin with `gzipMark`, as no JSON does. */
  gzip?: boolean;
}

/** The sealed answer to the hello. */
export interface PageWelcome {
  /** The frames that follow are not sealed. */
  open?: boolean;
  /** Whom the token signs in: nobody in particular for the owner. */
  person?: { id: string; name: string };
  /** It is the token that this start has printed. */
  ofStart?: true;
}
