import type { CallerScope } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import type { RpcExtras } from './rpc-extras.ts';

/** The second argument of every handler. */
export interface RpcContext {
  scope: CallerScope;
  services: Services;
  extras: RpcExtras;
  /** The connection's subscriptions. */
  topics: Set<string>;
  /** Aborted when the connection closes. */
  signal: AbortSignal;
  /** The owner, or a device on a secure connection. */
  secure: boolean;
  /** For a call that was named, so that it may be sent again: gives what it answered the first time. */
  onlyOnce?(work: () => Promise<unknown>): Promise<unknown>;
  /** Answers before the handler ends; what it returns later is not sent. Absent for in-process calls. */
  replyNow?(result?: unknown): void;
}
