import { maxKeyLength } from '../../../common/records/read-sync-unit.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';

const shownChars = 100;

/** Files that went out under a path which other PCs can't take. The person hears of each once, since it stays on this PC. */
export class LongPaths {
  readonly #told = new Set<string>();

  constructor(private readonly services: Pick<Services, 'notifications'>) {}

  sent(units: readonly SyncUnitWire[]): void {
    for (const { id, s } of units) {
      if (id.length <= maxKeyLength || !s || this.#told.has(id)) continue;
      this.#told.add(id);
      this.services.notifications.notify('this PC', {
        kind: 'important',
        title: 'A file stays on this PC',
        body: `Its path is too long for your other PCs. Give it or its folders shorter names: …${lastChars(id, shownChars)}`,
      });
    }
  }
}
