export interface ConsoleEntry {
  type: string;
  text: string;
  /** Address and line. */
  source?: string;
  at: number;
}

export interface NetworkEntry {
  /** "r1", "r2", … */
  id: string;
  method: string;
  url: string;
  type: string;
  at: number;
  status?: number;
  ms?: number;
  failure?: string;
}

/** What a page wrote to its console and asked of the network, newest last. */
export interface BrowserLogs {
  readonly console: readonly ConsoleEntry[];
  readonly network: readonly NetworkEntry[];
  /** A request with its shown headers and its text; nothing for one that is no longer listed. */
  details(requestId: string, redact?: (text: string) => string): Promise<string | undefined>;
}
