import { asText } from '../../../../common/json.ts';
import type { RunItem } from '../../../../common/records/run.ts';
import { tokensForChars } from '../../../engines/shared/tokens-for-chars.ts';
import type { ThreadStore } from '../thread-store.ts';
import { titleOf } from './title-of.ts';

export function recordCheckpoint(store: ThreadStore, { id, runId, data }: RunItem): void {
  const ref = `item:${id}`;
  if (store.withRef(ref).length > 0) return;
  const text = asText(data.text);
  store.append({ kind: 'checkpoint', runId, ref, title: titleOf(text), tokens: tokensForChars(text.length) }, {});
}
