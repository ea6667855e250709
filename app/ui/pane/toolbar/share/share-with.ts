import { signal } from '@preact/signals';
import type { Sent } from '../../../../../common/methods/methods.ts';
import type { PaneTarget, StoredTab } from '../../../../../common/records/side-tabs.ts';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { shareKey } from './shared-entry.ts';

type ShareChange = Omit<Sent<'pane.share'>, 'entry'>;

/** Who sees which tab live, by its id, as the runtime last said. */
const paneShares = signal<Readonly<Record<string, readonly string[]>>>({});

/** The people who can see the tab live; nothing for a tab that shows the same for everyone. */
export function shareWithSections(entry: StoredTab | undefined, targets: readonly PaneTarget[]): MenuSection[] {
  const others = targets.filter(({ me }) => !me);
  if (!entry || shareKey(entry) === undefined || others.length === 0 || !canCall('pane.share')) return [];
  const shared = paneShares.value[entry.id] ?? [];
  const isShared = ({ id }: PaneTarget) => shared.includes(id);
  const change = (to: ShareChange) => changeShares(entry, to, targets);
  const people = others.map((person) => ({
    label: person.name,
    checked: isShared(person),
    onSelect: () => change({ [isShared(person) ? 'remove' : 'add']: [person.id] }),
  }));
  const everyone = {
    label: 'Everyone',
    checked: others.every(isShared),
    onSelect: () => change({ add: others.map(({ id }) => id) }),
  };
  const stop = { label: 'Stop sharing', disabled: shared.length === 0, onSelect: () => change({ people: [] }) };
  return [{ items: [...people, everyone] }, { items: [stop] }];
}

/** What somebody changed elsewhere. */
export async function refreshShares(entry: StoredTab): Promise<void> {
  if (shareKey(entry) === undefined || !canCall('pane.share')) return;
  await rpc.call('pane.share', { entry }).then(
    ({ people }) => noteShares(entry, people),
    () => {},
  );
}

async function changeShares(entry: StoredTab, change: ShareChange, targets: readonly PaneTarget[]): Promise<void> {
  try {
    const { people } = await rpc.call('pane.share', { entry, ...change });
    noteShares(entry, people);
    const names = people.map((id) => targets.find((target) => target.id === id)?.name ?? id);
    showToast({ title: names.length > 0 ? `Shared with ${names.join(', ')}` : 'Stopped sharing' }, 2000);
  } catch (error) {
    toastError(error, 'Could not share that tab');
  }
}

function noteShares({ id }: StoredTab, people: readonly string[]): void {
  paneShares.value = { ...paneShares.peek(), [id]: people };
}
