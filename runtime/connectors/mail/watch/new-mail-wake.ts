import { refuseNotBuilt } from '../../../not-built.ts';
import type { Services } from '../../../services.ts';
import type { NewMailInfo } from '../mail-target.ts';

/** What a wake needs to know of a mailbox's connector. */
export interface WatchedMailbox {
  id: string;
  name: string;
  transport: string;
  mailGeneration?: string;
  mail?: { address: string; agent?: string };
}

interface NewMailWakeOptions {
  services: Services;
  /** The app's connector, while it is connected. */
  connected(appId: string): WatchedMailbox | undefined;
}

/** Wakes the agent whose job a mailbox is. One for the whole runtime. */
export class NewMailWake {
  constructor(readonly options: NewMailWakeOptions) {}

  notice(_appId: string, _info: NewMailInfo): void {
    refuseNotBuilt('new-mail wakes');
  }

  /** Later notices are ignored. */
  close(): void {}
}
