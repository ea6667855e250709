import { notBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';

/** The chats of the company that are mirrored to an outside messaging service. */
export interface ChatBridges {
  start(): void;
  stop(): void | Promise<void>;
}

export function buildBridges(_services: Services): ChatBridges {
  return notBuilt('bridges');
}
