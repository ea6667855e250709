import type { TextFeedState } from '../../../common/records/text-entry.ts';
import type { Services } from '../../services.ts';
import { type StandardText, TextFeedStore } from './text-feed-store.ts';

/**
 * Hands out the standard texts. A feed that brings newer ones between releases stays off until its signature can be
 * checked, for its texts would instruct every agent: no request is made, and every text is the app's own.
 */
export class TextFeed {
  readonly standards: TextFeedStore;

  constructor(
    private readonly services: Pick<Services, 'paths' | 'kv' | 'clock' | 'log'>,
    readonly appVersion: string,
  ) {
    this.standards = new TextFeedStore(services);
  }

  start(): void {
    this.services.log.info('text feed off until signed');
  }

  /** `path` is relative to the resources folder, such as `prompts/identity.md` or `security/trust/general.md`. */
  standard(path: string): StandardText | undefined {
    return this.standards.get(path);
  }

  status(): Omit<TextFeedState, 'app'> {
    return {
      error: "Text feed off until its signature can be checked; the app's own texts stand.",
      texts: [],
      tasks: [],
    };
  }

  /** While the feed is off there is nothing to look for. */
  async refresh(_reason: 'manual' | 'fold', _options: { force?: boolean } = {}): Promise<void> {}

  /** A fold begins a new session, which is the cheapest moment for a new standard. */
  beforeFold(): Promise<void> {
    return this.refresh('fold');
  }
}
