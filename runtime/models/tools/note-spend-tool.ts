import { is } from '../../../common/fields/is.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult } from '../../tools/tool-result.ts';

export const noteSpendTool = defineTool({
  name: 'spend.note',
  description: 'Books money I spent, so anyone can trace it.',
  fields: {
    amount: is.number(0),
    currency: is.text().about('ISO code.'),
    what: is.text(120).schema({ minLength: 1 }).about('What and why.'),
    kind: is.oneOf(['purchase', 'subscription', 'ads', 'other']).maybe(),
    receipt: is.text(120).maybe().about('File id, path or order number.'),
    renewal: is.text(20).maybe().about('When a subscription renews.'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: 'nobody',
  describe: ({ amount, currency, what }) => reversibleEffect(`Book ${amount} ${currency}: ${cutText(what, 60)}`),
  run({ amount, currency, what, kind = 'purchase', receipt, renewal }, { services, agent }) {
    if (amount === 0) return errorResult('Nothing booked: the amount is 0.');
    const labelled = (label: string, text = '') => text.trim() && `${label}: ${text.trim()}`;
    const ref = [what.trim(), labelled('receipt', receipt), labelled('renews', renewal)].filter(Boolean).join(' · ');
    const booked = { amount, currency, kind, ref };
    services.spend.record({ agentId: agent.id, ...booked });
    return { ok: true, booked };
  },
});
