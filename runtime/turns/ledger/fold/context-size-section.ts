import { cutText } from '../../../../common/text/cut-text.ts';
import { isSplitThread } from '../../../../common/threads.ts';
import type { Services } from '../../../services.ts';
import { EngineSessionStore } from '../../../storage/runs/engine-session-store.ts';
import { isLive, totalCost } from '../context-item.ts';
import { FoldView } from './fold-view.ts';

const largeTokens = 100_000;
const maxTitleChars = 40;

const howToFold =
  'What I no longer need I fold myself: tools.call {"name":"context.fold","args":{…}} with hide [ids], hideBefore id (+ keep [ids]), condense [{id, text: my short text}] or a handover to myself. It applies from my next turn; context.restore brings anything back, context.list shows every id.';

/** Tells an agent that its context is large; else empty. Without an engine's own count, the ledger's estimate holds. */
export function contextSizeSection(
  services: Services,
  { agentId, thread }: { agentId: string; thread: string },
): string {
  if (isSplitThread(thread)) return '';
  const shown = services.ledger.store(agentId, thread).shown();
  const session = new EngineSessionStore(services.db).newest(agentId, thread);
  const isCurrent = session && (shown.at(-1)?.origin?.engine ?? session.engine) === session.engine;
  const tokens = (isCurrent ? session.contextTokens : undefined) ?? totalCost(shown);
  if (tokens < largeTokens) return '';

  const big = new FoldView(services, agentId, thread, { items: shown.filter((item) => !isLive(item)) })
    .biggest()
    .map(
      (item) =>
        `${item.itemId} ${item.kind} ${Math.round(item.tokens / 1000)}k "${cutText(item.title, maxTitleChars)}"`,
    );
  const size = `My session holds about ${Math.round(tokens / 10_000) * 10}k tokens, and I read all of it again on every step.`;
  return [
    '## My context',
    big.length > 0 ? `${size} My biggest older items: ${big.join(', ')}.` : size,
    howToFold,
  ].join('\n');
}
