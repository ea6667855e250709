import { computed } from '@preact/signals';
import { navigate, route } from '../foundation/routes/router.ts';

const teamRoute = computed(() => (route.value.view === 'team' ? route.value : undefined));

export const selectedAgentId = computed(() => teamRoute.value?.agentId);
export const selectedSplitId = computed(() => teamRoute.value?.splitId);
export const selectedPersonId = computed(() => teamRoute.value?.personId);

/** For a member who has left the team: the history keeps no step to their page. */
export function leavePageOf(id: string): void {
  if (id === (selectedAgentId.value ?? selectedPersonId.value)) navigate({ view: 'team' }, { replace: true });
}
