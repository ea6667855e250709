import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwNotFound } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { inOwnTurn } from '../../../visibility/colleague-turn.ts';
import { accountOrderText } from './account-order-text.ts';

export const updateAccountTool = defineTool({
  name: 'accounts.update',
  description:
    'Shows the model accounts in the order routing uses them, with what runs on each now; with accountId it pauses or resumes one (enabled) or prefers it (lower priority runs first among plans whose week resets at the same time). Never touches sign-ins or keys.',
  fields: {
    accountId: is.text(80).schema({ minLength: 1 }).maybe().about('Without it: only the order.'),
    priority: is.integer(-10_000, 10_000).maybe(),
    enabled: is.boolean.maybe().about('false pauses it until switched on again.'),
  },
  category: 'account',
  does: 'changes',
  shows: 'inside',
  needs: { gate: 'accounts' },
  refusedNow: inOwnTurn(({ services }, { accountId, priority, enabled }) => {
    if (!accountId) return undefined;
    if (!services.accounts.get(accountId)) {
      return `No account "${accountId}". The accounts:\n${accountOrderText(services)}`;
    }
    const isNothing = priority === undefined && enabled === undefined;
    return isNothing ? 'Name priority or enabled to change; without accountId I only show the order.' : undefined;
  }),
  describe: ({ accountId, enabled }) =>
    reversibleEffect(
      accountId
        ? `${enabled === false ? 'Pause' : 'Change'} account ${accountId}`
        : 'Show the order of the model accounts',
      'accounts',
    ),
  run({ accountId, priority, enabled }, { services }) {
    const withOrder = (text: string) => `${text}\n${accountOrderText(services)}`;
    if (!accountId) return withOrder('The order routing uses (first runs first):');
    const account = services.accounts.get(accountId) ?? throwNotFound('Account');
    try {
      services.accounts.update(accountId, dropUndefined({ priority, enabled }));
    } catch (error) {
      return errorResult(`${cleanName(account.label)} could not be changed: ${cutText(errorText(error), 200)}`);
    }
    return withOrder('Changed. The order routing uses now:');
  },
});
