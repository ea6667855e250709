import { computed } from '@preact/signals';
import type { IconName } from '../../controls/icon-names.ts';
import { unreadChats } from '../../conversation/chat-list/unread-chats.ts';
import { openLastChat } from '../../data/chats/last-chat.ts';
import { preferences } from '../../data/settings.ts';
import { attentionCount } from '../../data/tasks/task-store.ts';
import { askingChats, missedCalls, needsYou, waitingToJoin } from '../../foundation/page-signals.ts';
import { navigate, route } from '../../foundation/routes/router.ts';
import { type AreaName, areaOf, isOffered } from '../views/areas.ts';
import { completeOrder, type DestinationKey } from './rail-order.ts';

interface Destination {
  icon: IconName;
  open(): void;
  /** How much waits there for the person. */
  badge?(): number;
}

/** The main places of the app, as the rail and the phone's tab bar show them. To the settings leads the profile menu. */
export const railDestinations: Record<DestinationKey, Destination> = {
  tasks: {
    icon: 'list-checks',
    open: () => navigate({ view: 'tasks' }),
    badge: () => needsYou.value ?? attentionCount.value + waitingToJoin.value + askingChats.value.length,
  },
  chats: { icon: 'chat-circle', open: () => openLastChat(), badge: () => unreadChats.value.length },
  calls: { icon: 'phone', open: () => navigate({ view: 'calls' }), badge: () => missedCalls.value },
  team: { icon: 'users-three', open: () => navigate({ view: 'team' }) },
} satisfies Record<Exclude<AreaName, 'settings'>, Destination>;

/** Those that are not offered keep their place in it. */
export const railOrder = computed(() => completeOrder(preferences.value.navOrder));
export const offeredDestinations = computed(() => railOrder.value.filter(isOffered));

export function isCurrent(key: DestinationKey): boolean {
  return areaOf(route.value) === key;
}
