import { withoutSecrets } from '../../../common/redaction/mask-strings.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import type { ContextItem } from './context-item.ts';
import { titleOf } from './record/title-of.ts';
import { allThreads, type ThreadStore } from './thread-store.ts';

const itemsAtOnce = 200;

/** A value may be saved long after it was said. The ledger can be large, so it is gone through in small steps. */
export function maskNewSecrets(services: Services): void {
  let passes = 0;
  const pass = async (number: number) => {
    const isWanted = () => number === passes && services.db.raw.open;
    await nextRound();
    for (const store of isWanted() ? allThreads(services) : []) {
      for (let before = Number.MAX_SAFE_INTEGER; before > 0 && isWanted(); await nextRound()) {
        const items = store.before(before, itemsAtOnce);
        for (const item of items) maskAnew(services, store, item);
        before = items.at(-1)?.order ?? 0;
      }
    }
  };
  services.secrets.observe(() => void guardedAsync(services.log, 'context not masked anew', () => pass(++passes)));
}

function maskAnew({ secrets }: Services, store: ThreadStore, item: ContextItem): void {
  const wording = store.wording(item.itemId);
  const text = wording.text && secrets.redact(wording.text);
  const kept = withoutSecrets(wording.kept, (whole) => secrets.redact(whole));
  const condensed = item.condensed && secrets.redact(item.condensed);
  const title = text !== wording.text ? titleOf(text ?? '') : secrets.redact(item.title);
  if (text !== wording.text || kept !== wording.kept) store.saveWording(item.itemId, { ...wording, text, kept });
  if (title !== item.title || condensed !== item.condensed) store.update({ ...item, title, condensed });
}
