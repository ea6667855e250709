import { ownHomeProvider } from '../../../../../common/models/coding-agents.ts';
import { mayBeOwnServer } from '../../../../../common/models/provider-catalog.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { RunAction } from '../../../controls/hooks/use-busy-action.ts';
import type { MenuItem, MenuSection } from '../../../controls/menus/menu-sections.ts';
import {
  askToRemove,
  changeAccount,
  deleteHistories,
  renameAccount,
  signOutAccount,
  swapPlaces,
} from '../accounts/account-actions.ts';
import { changeWhoseServer } from '../accounts/own-server.ts';
import { isWatchedPlan } from '../accounts/plans.ts';
import { addLogin, signInAccount } from '../sign-in/row-sign-in.ts';

interface MenuFacts {
  /** The accounts of its provider, in their order. */
  siblings: readonly Account[];
  models: { any: boolean; shown: boolean; toggle(): void };
  run: RunAction;
}

export function accountMenu(account: Account, { siblings, models, run }: MenuFacts): MenuSection[] {
  const { provider, enabled } = account;
  const isLogin = account.auth === 'cli';
  const item = (label: string, action: () => unknown, look?: Partial<MenuItem>): MenuItem => ({
    label,
    onSelect: () => run(action),
    ...look,
  });
  const move = (label: string, direction: -1 | 1) => {
    const neighbour = siblings[siblings.indexOf(account) + direction];
    return item(label, () => neighbour && swapPlaces(account, neighbour, direction), { disabled: !neighbour });
  };
  const groups: (MenuItem | false)[][] = [
    siblings.length > 1 ? [move('Move up', -1), move('Move down', 1)] : [],
    [
      item('Rename', () => renameAccount(account)),
      item(models.shown ? 'Hide models' : 'Show models', models.toggle, { disabled: !models.any }),
      mayBeOwnServer(account) && item('Whose server it is', () => changeWhoseServer(account)),
      isLogin && ownHomeProvider(provider) && item('Add another account', () => addLogin({ provider })),
      isLogin && item('Sign in', () => signInAccount(account)),
      isWatchedPlan(account) &&
        item('Sign out', () => signOutAccount(account), { disabled: account.state === 'needs_login' }),
      item(enabled ? 'Disable' : 'Enable', () => changeAccount(account, { enabled: !enabled })),
    ],
    [
      provider === 'claude' &&
        !!account.home &&
        item('Delete histories', () => deleteHistories(account), { danger: true }),
      item('Remove', () => askToRemove(account), { danger: true }),
    ],
  ];
  return groups.map((items) => ({ items: items.filter((entry) => entry !== false) }));
}
