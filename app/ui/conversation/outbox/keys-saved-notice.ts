import { secretHandlePattern } from '../../../../common/secrets/secret-handles.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { findLine } from '../../data/lines/lines-store.ts';
import type { OutboxEntry } from './outbox-entry.ts';

/** The runtime has put handles in the place of keys that the line held. */
export function keysSaved({ conversationId, id, body }: OutboxEntry): void {
  const handles = (text = '') => text.match(secretHandlePattern)?.length ?? 0;
  const saved = handles(findLine(conversationId, id)?.body) - handles(body);
  const text = 'Your message carries its handle; agents never see the value.';
  if (saved > 0) showToast({ title: `Saved ${countOf(saved, 'key')} in Secrets`, body: text }, 4000);
}
